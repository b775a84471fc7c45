/** What the program itself asks the agent for, at the press of a button or a key. */
import { quoteText } from "../../../common/text/text.ts";

/**
 * Measured on the trimmed text, in UTF-16 units, so an emoji usually counts as two or more.
 */
const maxDetailCharacters = 2000;

/** A turn in a chat of its own, with the mark by which such chats are known. */
export interface BuiltInRequest {
  prompt: string;
  forceNew: true;
  sessionMeta: { trigger: { id: string; icon: string } };
}

/**
 * Sets what is the same for each request, so that the functions below differ only in prompt, id
 * and icon.
 */
const request = (prompt: string, id: string, icon: string): BuiltInRequest => ({
  prompt,
  forceNew: true,
  sessionMeta: { trigger: { id, icon } },
});

/**
 * Joined with spaces into one paragraph. `investigateRequest` puts the incident below it after an
 * empty line, which sets the fixed instructions apart from the user's words.
 */
const investigate = [
  "Investigate the current production incident using Mivo's native `investigate` tool.",
  "Choose and run independent, read-only AWS and repository probes that can test the incident rather than guessing.",
  "Follow the evidence to a root-cause hypothesis, and cite every factual claim with the probe id that supports it.",
  "Report the evidence, your confidence and the next read-only checks or operator actions.",
  "Treat the probes that actually ran as the authority: do not assume a separate morvane-investigate service, backend, cloud or authentication method, and say what is missing when the evidence is insufficient.",
].join(" ");

export function investigateRequest(incident: string): BuiltInRequest {
  return request(`${investigate}\n\n${incidentText(incident)}`, "tr_investigate", "🔎");
}

function incidentText(incident: string): string {
  // Trimmed first, so that details of only spaces count as none and spaces around the text don't
  // use up the limit.
  const details = incident.trim();
  if (!details) {
    return `No incident description was supplied. Use the captured Mivo context and state what additional evidence is needed if it is not enough.`;
  }
  // Exactly 2000 characters stay whole. Of 2001 the last is dropped and a note is added, so the
  // agent can tell that something is missing; the result is then a little longer than the limit.
  const isCut = details.length > maxDetailCharacters;
  const kept = isCut ? `${details.slice(0, maxDetailCharacters)} … (incident details truncated)` : details;
  return `Incident details from the user:\n${kept}`;
}

/**
 * Passes on only the id of the connector. The error itself isn't part of the prompt, which sends
 * the agent to a tool for it.
 */
export function connectorErrorRequest(connectorId: string): BuiltInRequest {
  return request(connectorErrorPrompt(connectorId), "tr_connector_error", "🔌");
}

function connectorErrorPrompt(connectorId: string): string {
  // Quoted once and used twice, so the sentence and the tool's argument name the connector in the
  // same form.
  const id = quoteText(connectorId);
  return [
    `The ${id} connector is failing. Call the native \`describe_connector_error\` tool with id ${id} to gather its full context: the connector's own catalog entry, its installation/runtime facts, and its most recent connection attempt.`,
    "Use that context to explain the likely cause in plain terms and suggest the concrete fix — a setting to correct, a credential to refresh, a command to run — rather than repeating the raw error back.",
    "If the tool's context is not enough to diagnose the failure, say plainly what is missing instead of guessing.",
  ].join(" ");
}
