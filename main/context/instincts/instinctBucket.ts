/** Names the kind of situation that an ask was made in, so that tools can be judged by it. */
import type { MemorySignature } from "../../turn/runners/turnMemory.ts";

/** The first category counts of which the application's name holds any word. */
const appWords = {
  terminal: "iterm terminal warp alacritty kitty tmux wezterm hyper konsole ghostty",
  editor:
    "code cursor vim nvim emacs sublime intellij webstorm pycharm goland rubymine xcode zed nova textmate",
  browser: "chrome chromium safari firefox arc edge brave opera vivaldi",
  chat: "slack discord messages telegram whatsapp signal mattermost",
  meeting: "zoom meet teams webex around",
  docs: "notion word pages confluence obsidian bear craft evernote",
  design: "figma sketch framer photoshop illustrator affinity",
  other: "",
};

/** The first category counts of which the ask has any word. */
const intentWords = {
  "fix-lint": "lint eslint prettier format fmt",
  "fix-test": "test tests jest vitest pytest spec failing",
  "run-build": "build compile bundle tsc webpack make",
  "git-op": "commit push pull merge rebase branch checkout stash pr git",
  search: "search find grep locate where",
  explain: "explain what why how understand describe",
  "read-code": "read open show cat view print",
  "edit-code": "edit change fix add update refactor rename remove delete write",
  "run-command": "run exec execute start deploy install",
  other: "",
};

export type AppCategory = keyof typeof appWords;
export type IntentCategory = keyof typeof intentWords;

/**
 * Looks for the words anywhere inside the name, so "Visual Studio Code" is an editor by "code".
 * Where several categories fit, the order of the table decides.
 */
export function appCategory(app: string): AppCategory {
  const name = app.toLowerCase();
  return firstWith(appWords, (word) => name.includes(word));
}

/**
 * Compares whole words, unlike appCategory. "Fix the failing test" gives "fix-test", because that
 * category stands before "edit-code", which has "fix".
 */
export function intentCategory({
  keywords,
  intent,
}: Pick<MemorySignature, "keywords" | "intent">): IntentCategory {
  const words = new Set([...keywords, ...intent.split(/[^A-Za-z0-9]+/)].map((word) => word.toLowerCase()));
  return firstWith(intentWords, (word) => words.has(word));
}

/**
 * Gives for example "app:editor|intent:fix-test". isInstinctBucket must accept whatever is built
 * here, so the two forms have to change together.
 */
export function instinctBucket(signature: Pick<MemorySignature, "app" | "keywords" | "intent">): string {
  return `app:${appCategory(signature.app)}|intent:${intentCategory(signature)}`;
}

/**
 * Without a match both names stay "", which neither table has as a key, so the answer is false.
 * Checking own keys also turns down inherited names such as "constructor".
 */
export function isInstinctBucket(value: string): boolean {
  const [, app = "", intent = ""] = /^app:([a-z]+)\|intent:([a-z-]+)$/.exec(value) ?? [];
  return Object.hasOwn(appWords, app) && Object.hasOwn(intentWords, intent);
}

function firstWith<Category extends string>(
  table: Record<Category | "other", string>,
  matches: (word: string) => boolean,
): Category | "other" {
  const categories = Object.keys(table) as (Category | "other")[];
  // Keys come in the order they are written, so moving a table row can change results. Empty words
  // are dropped because every name includes "", which would make a row without words match
  // everything.
  return categories.find((category) => table[category].split(" ").filter(Boolean).some(matches)) ?? "other";
}
