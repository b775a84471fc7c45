/*
 * Looks up one connector by id and writes what is known of its last failure as a plain text
 * report. A call ends early, with a failed result, on a blank id, a missing lookup or an unknown
 * connector. Otherwise the report becomes the output and the raw record goes along as `context`,
 * so rendering needs no second lookup. The report quotes or indents the texts that it takes from
 * the record.
 */
import { textOf, trimmed } from "../../../common/records.ts";
import { indentText, quoteText } from "../../../common/text/text.ts";
import type { ConnectorErrorContext, ConnectorErrorLookup } from "../../../common/tools/services.ts";
import type { ToolDefinition } from "../../../common/tools/toolDefinition.ts";
import { cancelledResult, failedResult, renderUnfinished, succeededResult } from "../files/toolResults.ts";

const name = "describe_connector_error";

export function createDescribeConnectorErrorTool({
  connectorErrorContext,
}: {
  /**
   * May be left out; the tool then still exists, and a call with an id fails with a message.
   */
  connectorErrorContext?: ConnectorErrorLookup;
}): ToolDefinition<{ context: ConnectorErrorContext | null }> {
  return {
    name,
    effect: "read",
    description:
      "Look up everything Mivo knows about ONE connector's current failure: its catalog entry, the installation/runtime facts for the component that ran it, and its most recent connection attempt (status, error, and any captured log tail). Read-only.",
    parameters: {
      type: "object",
      properties: {
        id: { type: "string", description: "The connector id, as shown on its details page in Tools." },
      },
      required: ["id"],
    },
    tier: "safe",
    stop: "cancel",
    readOnly: true,
    surface: "desktop",
    effects: [],
    cost: "cheap",
    category: "Inspect",
    summarize: ({ id }) => `describe connector error${id ? ` for ${textOf(id)}` : ""}`,
    async run(args, context) {
      const cancelled = cancelledResult(name, context);
      if (cancelled) return cancelled;
      const id = trimmed(args.id);
      if (!id) return failedResult(name, "id is required");
      if (!connectorErrorContext) {
        return failedResult(name, "connector context is not wired on this machine");
      }
      // A rejection of the lookup isn't caught here and goes to the caller of `run`.
      const known = await connectorErrorContext(id);
      // Covers both an empty answer and a record without a connector. With the null `context`, a
      // reader can tell this from a failure before the lookup, where the field isn't set.
      if (!known?.connector) return failedResult(name, `no connector with id ${id}`, { context: null });
      return succeededResult(name, connectorErrorReport(id, known), { aborted: false, context: known });
    },
    // An empty output also gives the placeholder, since `||` passes over "".
    render: (result) => renderUnfinished(result, name) ?? (result.output || `[${name}] no context`),
  };
}

/** Every text of others stands in quotes or behind an indent. */
export function connectorErrorReport(
  id: string,
  { connector, attempt, installation }: ConnectorErrorContext,
): string {
  // Returns a list so that a missing value spreads to no line at all: a null or empty summary
  // vanishes, while the title "Notes" gives one line. Zero would vanish too, which is why the tool
  // count below has a check of its own.
  const line = (what: string, value: unknown) => (value ? [`- ${what}: ${quoteText(value)}`] : []);
  // The log tail is indented rather than quoted, so that it keeps its lines and still can't pass
  // for an entry of the report, which starts with "- " at the margin.
  const attempted = attempt
    ? [
        `- last attempt status: ${quoteText(attempt.status)}`,
        ...(typeof attempt.toolCount === "number" ? [`- tools registered: ${attempt.toolCount}`] : []),
        ...line("error", attempt.error),
        ...(attempt.errorDetail ? ["- recent log tail:", indentText(attempt.errorDetail)] : []),
        ...line("recovery", attempt.recovery?.text),
      ]
    : ["- no recorded connection attempt for this connector"];
  // Catalog facts come first, then the attempt, then the installation. The last two say so when
  // they are missing, where the optional catalog lines are just left out.
  return [
    `[${name}] connector ${quoteText(id)}`,
    ...line("title", connector?.title),
    ...line("kind", connector?.kind),
    ...line("summary", connector?.summary),
    ...line("availability", connector?.availabilityReason),
    ...line("install command", connector?.install?.command),
    ...attempted,
    ...(installation
      ? ["- installation/runtime facts:", indentText(JSON.stringify(installation, null, 2))]
      : ["- no runtime component recorded (never launched, or catalog-only)"]),
  ].join("\n");
}
