/** Connectors that are a program which the user has: each operation is a tool that builds one command line. */
import type { ConnectorCatalogEntry } from "../../../common/connectors/connectorEntry.ts";
import { errorText, textOf, type UnknownRecord } from "../../../common/records.ts";
import { commandAuthor, fenceThirdPartyText, fenceToolOutput } from "../../../common/text/fences.ts";
import { cleanText } from "../../../common/text/text.ts";
import type { ShellRunOptions } from "../../../common/tools/shellRun.ts";
import type { ToolRequirements } from "../../../common/tools/toolAssessment.ts";
import type {
  ToolArguments,
  ToolContext,
  ToolDefinition,
  ToolResult,
  ToolSideEffect,
} from "../../../common/tools/toolDefinition.ts";
import { requiresWithCredentials } from "../../../common/tools/toolRequirements.ts";
import { callFolder } from "../../tools/files/callFolder.ts";
import { cancelledResult, failedResult } from "../../tools/files/toolResults.ts";
import { connectorToolPrefix } from "../../tools/registry/connectorToolPrefix.ts";
import { effectFromFlags, maxTier, tierRank } from "../../tools/registry/toolLevels.ts";
import { commandOptions } from "../../tools/shell/commandContext.ts";
import { execCommand } from "../../tools/shell/shellRunner.ts";
import { clipWithSpill, withTempTextFile } from "../../tools/shell/toolCommand.ts";
import {
  type ConnectorVerb,
  classifyConnectorVerb,
  connectorReachesNetwork,
  connectorTier,
} from "../operations/operationClass.ts";
import { operationToolName } from "../operations/operationToolName.ts";
import {
  type ConnectorSecret,
  createSecretFilter,
  envSecretLookup,
  parseConnectorSecrets,
  redactSecretValues,
  resolveConnectorSecrets,
} from "./connectorSecrets.ts";

export interface CliConnectorDefinition
  extends Pick<ConnectorCatalogEntry, "id" | "title" | "trust" | "tierFloor" | "prefix"> {
  requires: Partial<ToolRequirements>;
  stopSignal?: ShellRunOptions["stopSignal"];
  /** Left out, nobody is shown the connector. */
  catalog?: Pick<ConnectorCatalogEntry, "icon" | "summary" | "unlocks" | "provenance" | "install">;
  /** As `parseConnectorSecrets` takes them. */
  secrets?: unknown;
  operations: readonly CliOperation[];
}

/**
 * An operation has either `argv` or `fileInput`. The `undefined` on the other side lets
 * `runOperation` test `fileInput` and then call the right `argv` without a further check.
 */
export type CliOperation = OperationDetails &
  (
    | {
        /** The command line. Throws on arguments that it doesn't take. */
        argv(args: ToolArguments): string;
        fileInput?: undefined;
      }
    | { fileInput: FileInput; argv?: undefined }
  );

/** A text that is too free for a command line, which reads it from a private file. */
interface FileInput {
  text(args: ToolArguments): string;
  argv(args: ToolArguments, file: string): string;
}

interface OperationDetails {
  name: string;
  verb: ConnectorVerb;
  description: string;
  parameters?: UnknownRecord;
  /** What it does when it changes something. */
  effect?: ToolSideEffect;
  /** "Always" may be said to it; only heeded where it just reads. */
  curatable?: boolean;
  /** What a call asks for in its own words, which may call for more care. */
  classifyTexts?(args: ToolArguments): readonly string[];
}

/**
 * Secrets are parsed and the prefix is settled once for all operations of the connector. Only the
 * declarations are kept: the values are looked up anew on each call.
 */
export function cliConnectorTools(connector: CliConnectorDefinition): ToolDefinition[] {
  const secrets = parseConnectorSecrets(connector.secrets);
  const prefix = connectorToolPrefix(connector);
  return connector.operations.map((operation) => cliOperationTool(connector, operation, prefix, secrets));
}

export function cliOperationTool(
  connector: CliConnectorDefinition,
  operation: CliOperation,
  prefix: string,
  secrets: readonly ConnectorSecret[],
): ToolDefinition {
  const { id, trust, requires, stopSignal } = connector;
  const { effect, classifyTexts } = operation;
  const name = operationToolName(prefix, operation.name);
  const label = cleanText(connector.title || id, "CLI");
  const operationLabel = `${prefix}:${operation.name}`;
  const { verb, tier: verbTier, effects, readOnly, destructive } = classifyConnectorVerb(operation);
  // The higher of the two counts, so a harmless verb can't bring an operation below the tier of
  // its connector.
  const tier = maxTier(connectorTier(connector), verbTier);
  // The same string is both a requirement and the capability destination of the tool, so the two
  // always agree.
  const credential = `connector:${id || prefix}`;
  return {
    name,
    effect: effectFromFlags({ destructive, readOnly, egress: connectorReachesNetwork(connector, effects) }),
    description: fenceThirdPartyText(`[${label}]`, {
      author: id,
      fallbackAuthor: "the connector",
      text: operation.description || operation.name,
    }),
    parameters: operation.parameters ?? { type: "object", properties: {} },
    tier,
    stop: "interrupt",
    surface: "desktop",
    effects,
    curatable: operation.curatable === true && readOnly,
    cost: "moderate",
    category: "Connector",
    requires: requiresWithCredentials(requires, [credential]),
    capabilityDestinations: [credential],
    trust,
    connector: { id, op: operation.name, trust, verb },
    summarize: () => operationLabel,
    ...(!readOnly &&
      classifyTexts && {
        classify(args) {
          // Each text is classified as though it were the name of an operation, with the
          // operation's own effect.
          const asked = textsOf(classifyTexts, args).map((text) =>
            classifyConnectorVerb({ name: text, effect }),
          );
          // Starts at the tool's own tier, so the texts can raise it but never lower it. On a tie
          // the earlier one stays.
          const worst = asked.reduce(
            (most, next) => (tierRank(next.tier) > tierRank(most.tier) ? next : most),
            {
              tier,
              destructive: false,
            },
          );
          return {
            tier: worst.tier,
            danger: worst.destructive,
            reason: worst.destructive ? `${operationLabel} looks destructive` : null,
          };
        },
      }),
    run: (args, context) => runOperation({ name, label, operation, secrets, stopSignal }, args, context),
    render: renderConnectorResult(name, commandAuthor),
  };
}

/**
 * With an empty list, `classify` gives the tool's own tier and no danger.
 */
function textsOf(
  classifyTexts: NonNullable<CliOperation["classifyTexts"]>,
  args: ToolArguments,
): readonly string[] {
  try {
    return classifyTexts(args);
  } catch {
    // The call then fails with the same words.
    return [];
  }
}

interface RunningOperation extends Pick<CliConnectorDefinition, "stopSignal"> {
  name: string;
  label: string;
  operation: CliOperation;
  secrets: readonly ConnectorSecret[];
}

async function runOperation(
  { name, label, operation, secrets, stopSignal }: RunningOperation,
  args: ToolArguments,
  context: ToolContext,
): Promise<ToolResult> {
  // Comes first, so a call that is already cancelled looks up no secret and starts no command.
  const cancelled = cancelledResult(name, context);
  if (cancelled) return cancelled;
  // `bind` keeps the context as `this`, since the lookup is handed over as a bare function.
  // Without one in the context, the environment is searched.
  const { values, missing } = resolveConnectorSecrets(
    secrets,
    context.secretLookup?.bind(context) ?? envSecretLookup(secrets),
  );
  // All missing secrets are named in one message, before any command is built.
  if (missing.length > 0) {
    const these = missing.length > 1 ? "these secrets" : "this secret";
    return failedResult(name, `${label} needs ${missing.join(", ")} — set ${these} and retry.`);
  }
  const clean = (text: string) => redactSecretValues(text, Object.values(values));
  // Only a secret with a variable name and a value is passed on: with `env: "SHOP_TOKEN"`, the
  // command finds the value of `SHOP_KEY` under `SHOP_TOKEN`.
  const env = Object.fromEntries(
    secrets.flatMap(({ key, env }) => (env && values[key] ? [[env, values[key]]] : [])),
  );
  // Holds the output as it came, secrets included, so it must pass through `clean` before it goes
  // anywhere.
  let heard = "";
  // `clean` works on a finished text, but a stream can split a secret between two chunks. This
  // filter deals with that, and therefore needs `end` once the output is over.
  const live = createSecretFilter(Object.values(values), (text) => context.onToolOutput?.(text));

  // Both kinds of operation run through here, so the two checks hold for lines that read a file as
  // well.
  const runLine = (command: string) => {
    if (!command.trim()) throw new Error("operation produced an empty command");
    refuseInjectedReference(command, Object.keys(env), context.platform ?? process.platform);
    const { exec = execCommand } = context;
    return exec(
      { command, cwd: callFolder(args, context), env },
      {
        ...commandOptions(context),
        stopSignal,
        // The runner would save long output as it is, with the secrets in it.
        workspaceDir: undefined,
        onOutput(chunk) {
          heard += chunk;
          live.write(chunk);
        },
      },
    );
  };

  try {
    const { fileInput } = operation;
    // The builders run inside the `try`, so arguments that they refuse become a failed result and
    // not a rejected promise.
    const { exitCode, aborted, output, notice, timedOut } = await (fileInput
      ? withTempTextFile(fileInput.text(args), (file) => runLine(fileInput.argv(args, file)))
      : runLine(operation.argv(args)));
    live.end();
    // The signal is asked too, so a cancelled call is reported as such even if the runner gave an
    // ordinary result.
    if (aborted || context.signal?.aborted) {
      return { tool: name, exitCode, aborted: true, output: clean(output) || "(cancelled)" };
    }
    // What the runner cut is whole in what was heard.
    const whole = heard.length > output.length ? heard : output;
    // Secrets are removed before clipping, because clipping may write the full text to a file and
    // could cut a secret in two. A command that fails is no error here: its exit code is kept for
    // `render`. A missing code becomes null after a timeout and 0 otherwise.
    return {
      tool: name,
      exitCode: exitCode ?? (timedOut ? null : 0),
      aborted: false,
      ...clipWithSpill(clean(whole), context, name),
      ...(timedOut && { timedOut }),
      ...(notice && { notice }),
    };
  } catch (error) {
    return failedResult(name, clean(errorText(error)));
  }
}

/** Windows puts the value of a variable into a command line wherever it stands between percent signs. */
function refuseInjectedReference(command: string, injected: readonly string[], platform: string): void {
  if (platform !== "win32") return;
  const names = injected.map((name) => name.toUpperCase());
  // The lookahead takes only the first percent sign, so the closing one can open the next pair. In
  // `%a%SHOP_TOKEN%` both `a` and `SHOP_TOKEN` are tested; had the whole pair been taken, the
  // second would be missed.
  for (const [, reference = ""] of command.matchAll(/%(?=([^%]+)%)/g)) {
    // A reference may carry a modifier after a colon: `shop_token:~0,3` still names `shop_token`.
    // Windows ignores the case of variable names, hence the upper case on both sides.
    const [name = ""] = reference.split(":");
    if (!names.includes(name.toUpperCase())) continue;
    throw new Error(`Windows shell arguments cannot reference the injected environment variable %${name}%`);
  }
}

/** How the results of connectors that are no MCP servers are told to the model. */
export function renderConnectorResult(
  name: string,
  fallbackAuthor: string,
  endOf: (result: ToolResult) => string = ({ exitCode, timedOut }) =>
    timedOut ? "timed out" : exitCode ? `exit ${exitCode}` : "",
): NonNullable<ToolDefinition["render"]> {
  const label = cleanText(name);
  return (result) => {
    const { aborted, error, notice } = result;
    const text = textOf(result.output);
    // Asked before `error`, so a cancelled call is never told as a failure.
    if (aborted) {
      return fenceToolOutput(`[cancelled by user] ${label}`, { fallbackAuthor, text, empty: "(cancelled)" });
    }
    if (error) {
      return fenceToolOutput(`[error] ${label}`, { fallbackAuthor, text, empty: "(no reason given)" });
    }
    // Exit code 3 gives `[name (exit 3)]`, while 0 or null gives `[name]` alone. A timeout wins
    // over any exit code.
    const end = endOf(result);
    const head = end ? `[${label} (${end})]` : `[${label}]`;
    return fenceToolOutput(notice ? `${head}\n${notice}` : head, { fallbackAuthor, text });
  };
}
