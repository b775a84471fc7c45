/*
 * Lists the entries of one folder, without going deeper, as a tool for the model. `run` works out
 * the path, reads the folder, has `listed` put the names in order and cuts them to a limit;
 * `render` later turns that stored result into fenced text. Failures to read become results with
 * the path in them, so `render` can name the folder in either case.
 */
import { readdir } from "node:fs/promises";
import { textOf } from "../../../common/records.ts";
import { fenceToolOutput, searchedTreeAuthor } from "../../../common/text/fences.ts";
import { cleanText } from "../../../common/text/text.ts";
import type { ToolDefinition } from "../../../common/tools/toolDefinition.ts";
import { callPath } from "./callFolder.ts";
import type { DirectoryEntry, ReadDirectory } from "./fileWalk.ts";
import { listingVerdict } from "./placeVerdicts.ts";
import { cancelledResult, failedResult, renderUnfinished, succeededResult } from "./toolResults.ts";

const name = "list_dir";
const maxEntries = 500;

export function createListDirTool({
  readdir: read = readdir,
}: {
  readdir?: ReadDirectory;
} = {}): ToolDefinition<{ path: string; count: number; truncated: boolean }> {
  return {
    name,
    effect: "read",
    description:
      "List the entries of a directory you already know the path of. Read-only: it never changes anything, so it runs without asking. Directories are marked with a trailing '/'. To FIND a file, do not walk the tree with this — use `glob` to match a name anywhere beneath a directory, or `grep` to match contents. Repeated list_dir calls one level at a time are the most expensive way to search (mivo-1ae1).",
    parameters: {
      type: "object",
      properties: {
        path: {
          type: "string",
          description: "Absolute path, or relative to the working directory, of the directory to list.",
        },
      },
      required: ["path"],
    },
    tier: "safe",
    stop: "cancel",
    surface: "desktop",
    effects: [],
    cost: "cheap",
    category: "Inspect",
    classify: (args, context) => listingVerdict(args, context, "Listing it"),
    summarize: ({ path }) => `list ${textOf(path)}`,
    async run(args, context) {
      // Comes before the check for cancelling so that a cancelled result has its path too. It
      // stands outside the `try`, so an error thrown here rejects the call instead of becoming a
      // failed result.
      const path = callPath(args, context);
      const cancelled = cancelledResult(name, context);
      if (cancelled) return { ...cancelled, path };
      try {
        const listing = listed(await read(path, { withFileTypes: true }));
        // Cut after sorting, so folders are the last to be dropped. With 501 entries the output
        // holds 500, while `count` stays 501 and `truncated` is true.
        const entries = listing.slice(0, maxEntries);
        return succeededResult(name, entries.join("\n"), {
          path,
          aborted: false,
          count: listing.length,
          truncated: listing.length > maxEntries,
          entries,
        });
      } catch (error) {
        return failedResult(name, (error as Error).message, { path });
      }
    },
    render(result) {
      const path = cleanText(result.path);
      const unfinished = renderUnfinished(result, `list ${path}`, searchedTreeAuthor);
      if (unfinished) return unfinished;
      // For those 501 entries the heading ends in "(first 500 of 501)", which tells the model that
      // names are missing.
      const part = result.truncated ? ` (first ${maxEntries} of ${result.count})` : "";
      return fenceToolOutput(`[list ${path}${part}]`, {
        fallbackAuthor: searchedTreeAuthor,
        text: result.output,
        empty: "(empty directory)",
      });
    },
  };
}

/** Folders first; both in an order that is the same on every machine. */
function listed(entries: readonly DirectoryEntry[]): string[] {
  // A link to a folder isn't a directory to its entry, so it stands among the files, without a
  // slash. The plain `sort` compares UTF-16 code units and not by locale: "B" comes before "a".
  const namesOf = (isFolder: boolean) =>
    entries
      .filter((entry) => entry.isDirectory() === isFolder)
      .map((entry) => entry.name)
      .sort();
  // The slash is added after sorting, or it would take part in the order: "a.b/" would come before
  // "a/".
  return [...namesOf(true).map((folder) => `${folder}/`), ...namesOf(false)];
}
