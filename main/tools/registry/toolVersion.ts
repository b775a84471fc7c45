import { trimmed } from "../../../common/records.ts";
import type { ToolDefinition } from "../../../common/tools/toolDefinition.ts";

const maxCharacters = 120;

/** Whoever made a tool may tell its version in several places. */
export function toolVersion({
  version,
  workflowVersion,
  manifest,
  mcp,
  openapi,
  distribution,
}: ToolDefinition): string {
  const versions = [
    version,
    workflowVersion,
    ...[manifest, mcp, openapi, distribution].map((origin) => origin?.version),
  ];
  return (versions.map(trimmed).find(Boolean) ?? "builtin").slice(0, maxCharacters);
}
