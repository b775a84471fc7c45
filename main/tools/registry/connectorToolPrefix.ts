/** What the names of a connector's tools begin with; an underscore and the operation follow. */
export function connectorToolPrefix({ prefix, id }: { prefix?: string; id?: string }): string {
  const words = (prefix || id || "mcp").toLowerCase().replace(/[^a-z0-9]+/g, "_");
  return words.replace(/_?mcp_?/g, "_").replace(/^_+|_+$/g, "") || "mcp";
}
