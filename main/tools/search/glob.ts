/*
 * Builds the tool that finds files by name. A run refuses a pattern that could match nothing,
 * turns the rest into an anchored regular expression, checks that the folder can be listed, and
 * leaves the walk and the matching to `searchNames`. The names that come back are sorted and only
 * then cut to what is shown, with notices on what the search left out. Errors on the way become
 * failed results, not exceptions.
 */
import { readdir, stat } from "node:fs/promises";
import { textOf } from "../../../common/records.ts";
import { cleanText } from "../../../common/text/text.ts";
import type { ToolDefinition } from "../../../common/tools/toolDefinition.ts";
import { callPath } from "../files/callFolder.ts";
import { displayPath } from "../files/fileWalk.ts";
import { listingVerdict } from "../files/placeVerdicts.ts";
import { cancelledResult, failedResult, succeededResult } from "../files/toolResults.ts";
import { searchNames } from "./fileSearch.ts";
import type { SearchOperations } from "./grep.ts";
import {
  ignoredNotices,
  incompleteNotices,
  noMatchesText,
  patternText,
  renderSearchResult,
  type SearchFields,
} from "./searchReport.ts";

const name = "glob";
/**
 * Limits the names shown, while `count` still tells how many were found.
 */
const maxShown = 500;

/**
 * The two operations only check the folder before the search. `searchNames` is given a path and no
 * way to read it, so a replacement passed in here doesn't reach the walk.
 */
export function createGlobTool({
  readdir: read = readdir,
  stat: look = stat,
}: SearchOperations = {}): ToolDefinition<SearchFields> {
  return {
    name,
    effect: "read",
    description:
      "Find files by name using a glob pattern (`*`, `**`, `?`, `{a,b}`), matched against each file's path relative to the search directory. A pattern without capitals ignores case. Read-only, so it runs without asking. Skips VCS/build directories; results are capped and sorted.",
    parameters: {
      type: "object",
      properties: {
        pattern: {
          type: "string",
          description: "The glob pattern, such as `**/*.ts` or `src/**/{index,main}.ts`.",
        },
        path: {
          type: "string",
          description:
            "Directory to search under. Absolute, or relative to the working directory. Defaults to the working directory.",
        },
      },
      required: ["pattern"],
    },
    tier: "safe",
    stop: "cancel",
    effects: [],
    cost: "cheap",
    classify: (args, context) => listingVerdict(args, context, "Matching names in it"),
    summarize: ({ pattern, path }) => `glob ${textOf(pattern)}${path ? ` under ${textOf(path)}` : ""}`,
    async run(args, context) {
      const { signal } = context;
      const path = callPath(args, context);
      const about = { pattern: args.pattern, path };
      const fail = (message: string) => failedResult(name, message, about);
      const cancelled = cancelledResult(name, context);
      // Pattern and path go into this result too, since `render` reads the pattern of whatever it
      // is given.
      if (cancelled) return { ...cancelled, ...about };
      const given = patternText(args.pattern);
      if (given === null) return fail("invalid glob: the pattern must be a text");
      const glob = given.replace(/^(?:\.\/)+/, "");
      // These would match nothing, which would pass for a result.
      if (glob === "") return fail("invalid glob: the pattern is empty");
      // Looks at the beginning only: `/a`, `~/a` and `../a` are refused, while `..a` passes.
      if (/^(?:\.\.|~)?\//.test(glob)) {
        return fail(
          "invalid glob: the pattern is matched against paths relative to the search directory, so it can't begin with `/`, `~/` or `../`. Name the directory to search under as `path`.",
        );
      }
      let pattern: RegExp;
      try {
        pattern = globToRegExp(glob);
      } catch (error) {
        return fail(`invalid glob: ${(error as Error).message}`);
      }

      try {
        if (!(await look(path)).isDirectory()) return fail(`not a directory: ${path}`);
        context.onToolStatus?.({ text: `Searching ${textOf(args.path) || "."}…` });
        // A folder that can't be read would pass for an empty one.
        await read(path, { withFileTypes: true });
        const { source } = pattern;
        // Cameras write ".JPG". Who means one spelling only has a capital in it.
        const flags = pattern.flags + (glob === glob.toLowerCase() ? "i" : "");
        const { names, slowNames, walk, ignored } = await searchNames(path, { source, flags, signal });
        // Sorting comes before the cut, so the names shown don't depend on the order in which the
        // walk came upon them.
        const all = names.map((rel) => displayPath(args.path, rel)).sort();
        const matches = all.slice(0, maxShown);
        return succeededResult(name, matches.join("\n") || noMatchesText, {
          ...about,
          aborted: false,
          count: all.length,
          truncated: all.length > maxShown,
          incomplete: walk.capped,
          walk,
          matches,
          notices: [
            ...ignoredNotices(ignored, path, args.path),
            ...incompleteNotices(slowNames, walk, signal),
          ].join("\n"),
        });
      } catch (error) {
        return fail((error as Error).message);
      }
    },
    render(result) {
      // `count` is the total here: 620 names read as "first 500 of 620".
      const amount = result.truncated ? `first ${maxShown} of ${result.count}` : `${result.count}`;
      return renderSearchResult(result, `glob ${cleanText(result.pattern)}`, amount);
    },
  };
}

/** Matches whole relative paths. Wildcards are `*`, `**`, `?` and `{a,b}`; everything else stands for itself. */
export function globToRegExp(glob: string): RegExp {
  const source = glob.replace(
    /\*\*\/|\*\*|\*|\?|\{([^}]*)\}|[\\^$.+()[\]{}|]/g,
    (part, alternatives?: string) => {
      // Choices are escaped, so a `*` inside braces stands for itself. An empty choice is allowed:
      // `a{,b}` matches `a` and `ab`.
      if (alternatives !== undefined) return `(?:${alternatives.split(",").map(escaped).join("|")})`;
      return wildcards[part] ?? escaped(part);
    },
  );
  // Names may hold line breaks, and characters of two UTF-16 units.
  return new RegExp(`^${source}$`, "su");
}

const wildcards: Record<string, string> = { "**/": "(?:.*/)?", "**": ".*", "*": "[^/]*", "?": "[^/]" };

function escaped(text: string): string {
  // Only syntax characters get a backslash, because with the flag "u" one before an ordinary
  // letter is a syntax error.
  return text.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&");
}
