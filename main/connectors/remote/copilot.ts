/** The user's organisation's Microsoft 365 Copilot agent as one tool. */

import { textOf } from "../../../common/records.ts";
import { serverAuthor } from "../../../common/text/fences.ts";
import type { ToolDefinition } from "../../../common/tools/toolDefinition.ts";
import { requiresWithCredentials } from "../../../common/tools/toolRequirements.ts";
import { cancelledResult, failedResult } from "../../tools/files/toolResults.ts";
import { maxTier } from "../../tools/registry/toolLevels.ts";
import { clipWithSpill } from "../../tools/shell/toolCommand.ts";
import type { CliConnectorDefinition } from "../cli/cliConnector.ts";
import { renderConnectorResult } from "../cli/cliConnector.ts";
import { redactSecretValues, type SecretLookup } from "../cli/connectorSecrets.ts";
import { classifyConnectorVerb, connectorTier } from "../operations/operationClass.ts";
import { askCopilotDirectLine, type DirectLineOptions, type DirectLineSettings } from "./directLine.ts";

/**
 * One string is the lookup key, the environment variable and the connector's declared secret. The
 * hint in directLine.ts spells the same name out by itself, so a new name has to go there too.
 */
const secretKey = "COPILOT_DIRECTLINE_SECRET";
const publicEndpoint = "https://directline.botframework.com/v3/directline";

const ask = {
  name: "ask",
  verb: "execute",
  effect: "remote",
  description:
    "Ask Microsoft 365 Copilot a question and return its answer. Runs against the tenant's Copilot Studio agent over Direct Line — the prompt stays inside the customer's M365 compliance boundary and the answer is grounded in the tenant's own Graph data. Asks before running (a cloud call, not a local read).",
} as const;

/**
 * There is no operation list here. copilotConnectorTool builds the single tool by hand and takes
 * its id, title, trust and requirements from this record.
 */
export const copilotConnector: Omit<CliConnectorDefinition, "operations"> = {
  id: "copilot",
  title: "Microsoft 365 Copilot",
  trust: "publisher",
  requires: { network: true },
  catalog: {
    icon: "cloud",
    summary:
      "Ask your organisation's Microsoft 365 Copilot agent a question over Direct Line, using the channel secret you configure.",
    unlocks: "One conversational operation against a Copilot Studio agent (per-seat licence required).",
    provenance: {
      author: "Microsoft",
      url: "https://learn.microsoft.com/azure/bot-service/rest-api/bot-framework-rest-direct-line-3-0-concepts",
    },
    install: {
      command: "",
      note: "No install. Set COPILOT_DIRECTLINE_SECRET to the Direct Line channel secret of your Copilot Studio agent.",
    },
  },
  secrets: [
    {
      key: secretKey,
      env: secretKey,
      required: false,
      description:
        "Direct Line channel secret for the Copilot Studio agent (from the agent's channel settings).",
    },
  ],
};

/**
 * An empty variable counts as unset, because || falls through to the default. The secret is left
 * out of the type since the caller adds it from its own lookup.
 */
export function copilotEnvConfig(env: NodeJS.ProcessEnv): Omit<DirectLineSettings, "directLineSecret"> {
  // The user id does more than label the question: directLine.ts skips messages that carry it, so
  // an agent answering under the same id would never be heard.
  return {
    endpoint: env.COPILOT_DIRECTLINE_ENDPOINT || publicEndpoint,
    userId: env.COPILOT_USER_ID || "mivo-user",
  };
}

/**
 * These effects go on to askCopilotDirectLine unchanged. The abort signal is not among them,
 * because each run takes it from its own context.
 */
export interface CopilotToolOptions extends Pick<DirectLineOptions, "fetch" | "sleep"> {
  env?: NodeJS.ProcessEnv;
}

/** Hidden from the model until there is a secret. */
export function copilotConnectorTool({
  env = process.env,
  ...effects
}: CopilotToolOptions = {}): ToolDefinition {
  const { id, title, trust, requires } = copilotConnector;
  const name = "copilot_ask";
  // The class follows from the verb "execute" and the remote effect alone, and it supplies the
  // tier, side effects and read-only flag below.
  const { verb, tier, effects: sideEffects, readOnly } = classifyConnectorVerb(ask);
  return {
    name,
    effect: "network",
    description: `[${title}] ${ask.description}`,
    parameters: {
      type: "object",
      properties: {
        prompt: {
          type: "string",
          description: "The question or instruction to send to Microsoft 365 Copilot.",
        },
      },
      required: ["prompt"],
    },
    tier: maxTier(connectorTier(copilotConnector), tier),
    stop: "cancel",
    surface: "desktop",
    effects: sideEffects,
    cost: "moderate",
    category: "Connector",
    requires: requiresWithCredentials(requires, [`connector:${id}`]),
    readOnly,
    reachesNetwork: true,
    enabled: Boolean(env[secretKey]),
    trust,
    connector: { id, op: ask.name, trust, verb },
    summarize: () => "copilot:ask",
    async run({ prompt }, context) {
      // A call that is already cancelled ends here, before the secret is looked up or a
      // conversation is started.
      const cancelled = cancelledResult(name, context);
      if (cancelled) return cancelled;
      // The method is taken off its object, so it needs bind to keep its this. The environment
      // serves only where the context has no lookup at all, not where that lookup finds nothing.
      const lookup: SecretLookup = context.secretLookup?.bind(context) ?? ((key) => env[key]);
      // The enabled flag was fixed from env when the tool was made, while this reads the secret at
      // each run. The two can differ, and an empty secret is then answered with "copilot not
      // configured".
      const directLineSecret = textOf(lookup(secretKey));
      // Both the agent's answer and an error text can repeat the secret, so both go through this.
      // It runs before clipWithSpill, so the text that is clipped or spilled is already redacted.
      const clean = (text: string) => redactSecretValues(text, [directLineSecret]);
      context.onToolStatus?.({ text: "Waiting for Copilot…" });
      const answer = await askCopilotDirectLine(
        prompt,
        { ...copilotEnvConfig(env), directLineSecret },
        { ...effects, signal: context.signal },
      );
      if (answer.ok) {
        return {
          tool: name,
          exitCode: 0,
          aborted: false,
          ...clipWithSpill(clean(answer.text), context, name),
        };
      }
      // With a detail the text reads, for example, "copilot not configured — set
      // COPILOT_DIRECTLINE_SECRET for the copilot connector". The exact word "aborted" from
      // failureText marks a cancelled call; changing it there would make a cancellation look like
      // a failure.
      const { error, detail } = answer;
      return failedResult(name, clean(detail ? `${error} — ${detail}` : error), {
        aborted: error === "aborted",
      });
    },
    render: renderConnectorResult(name, serverAuthor, () => ""),
  };
}
