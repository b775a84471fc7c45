/*
 * Turns the output of a failed agent into advice when it shows that the model was refused, trying
 * the precise wording first and a general bad request second.
 */
import { cleanText } from "../../../common/text/text.ts";

const otherModel = "under Settings → Intelligent delegation";

/** What the user can do when an agent's account doesn't have the chosen model; null for any other failure. */
export function explainModelRejection({
  agentLabel,
  model = "",
  output,
}: {
  agentLabel: string;
  model?: string;
  output: string;
}): string | null {
  // "'m-1' model is not supported when using it with a free account" yields "m-1" and "free".
  const named =
    /['"`]([\w.:-]+)['"`]\s+model is not supported when using\b.*?\bwith an? ([\w -]+?) account\b/i.exec(
      output,
    );
  if (named) {
    const [rejected, account] = named.slice(1).map((text) => cleanText(text));
    return `${agentLabel} rejected the model "${rejected}": it is not available to a ${account} account (HTTP 400). Pick a different model ${otherModel}, or sign the CLI in with an auth mode that includes this model.`;
  }
  const isBadRequest = /"status"\s*:\s*400\b|\b400\b.*invalid_request_error/i.test(output);
  // A bad request can have many causes, so it counts only when the output also names the
  // configured model.
  if (!isBadRequest || !model || !output.includes(model)) return null;
  return `${agentLabel} rejected the request for model "${model}" (HTTP 400 invalid_request_error). The model may not be available to the account this CLI is signed in with; try another model ${otherModel}.`;
}
