/** What the model is told of a turn's tools: which of them is for what, and which calls ask the user. */

/** Whether the turn offers the tool with this name. */
export type HasTool = (name: string) => boolean;

/**
 * A text with the tools that it is about. It stands only in a turn that has them all; a text that lists its tools is
 * content with one and names those that are there.
 */
type Advice = readonly [tools: readonly string[], text: string | ((present: string) => string)];

const inspection = ["read_file", "list_dir", "grep", "glob"];

/** Each point that the model reads, as the texts that it consists of. */
const points: readonly (readonly Advice[])[] = [
  [
    [
      ["run_command"],
      `run_command runs a shell command to act. The other tools are first-class primitives: prefer them
over the shell wherever one fits, because they are safer and their results are cleaner.`,
    ],
  ],
  [
    [inspection, (present) => `For read-only inspection prefer ${present} to cat, grep or rg, find and ls.`],
    [
      ["run_command"],
      `Reading through run_command (cat, head, tail, grep, rg, and git show, git log -p, git diff, git blame)
asks the user every time, because they cannot see which files the shell picks; git status runs without
asking.`,
    ],
    [["list_dir", "glob"], (present) => `Calls of ${present} run without asking inside the working folder.`],
    [
      ["read_file", "grep", "crosscheck"],
      (present) => `Calls of ${present} run without asking inside the working folder, except
on credential paths (~/.ssh, ~/.aws, keychains, browser profiles, private keys, .env), which ask first.`,
    ],
    [["grep"], "A broad grep skips those and reports how many it skipped."],
  ],
  [
    [
      ["grep", "glob"],
      (present) => `To find something, search with ${present} rather than walk: one search, never a chain of
listings.`,
    ],
    [["grep", "read_file"], "When grep has a hit, read that file instead of listing around it."],
  ],
  [
    [
      ["edit_file"],
      `edit_file replaces an exact string, which must be unique in the file unless replace_all is set.
Prefer it to sed or heredocs: the user reviews a real diff.`,
    ],
  ],
  [
    [
      ["multi_edit"],
      `multi_edit replaces several exact strings in one file, in order; each old_string must match exactly
once in the text as the edits before it left it.`,
    ],
  ],
  [
    [
      ["write_file"],
      `write_file creates or overwrites a file. Use it instead of shell redirects (> and >>) and tee:
writing through the shell is always treated as dangerous, and a turn with nobody to approve it
refuses it outright, even with auto-approve on.`,
    ],
  ],
  [
    [
      ["run_js"],
      `run_js computes or checks an answer. Compute any count, any total and any rule applied across more
than about four rows; never read the result off the page.`,
    ],
    [
      ["run_js", "run_command"],
      "python3 -c through run_command does the same job; a shell redirect does not.",
    ],
  ],
  [
    [
      [
        "git_describe",
        "raise_pr",
        "review_pr",
        "fix_pr",
        "upgrade_packages",
        "add_screenshot",
        "start_local",
      ],
      (present) => `For development jobs prefer the dedicated tools to hand-rolled shell:\n${present}.`,
    ],
  ],
];

const listing = new Intl.ListFormat("en-GB", { type: "conjunction" });

/** Names no tool that isn't there: the model would call it in vain. */
export function toolAdvice(hasTool: HasTool): string {
  const told = points.flatMap((point) => {
    const texts = point.flatMap(([tools, text]) => {
      const present = tools.filter(hasTool);
      if (typeof text === "string") return present.length === tools.length ? [text] : [];
      return present.length > 0 ? [text(listing.format(present))] : [];
    });
    return texts.length > 0 ? [`- ${texts.join("\n")}`] : [];
  });
  return ["Your tools, and when to use which:", ...told].join("\n");
}

export const requestToolAdvice = `If no installed tool can perform the capability, use request_tool. Do not shell around a missing
capability: requesting logs a deduplicated gap but never installs a tool or makes the task pass.`;
