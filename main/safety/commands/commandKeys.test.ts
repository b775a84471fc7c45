/*
 * Pins down how a command line becomes a permission-style key and what its neighbours see of the
 * same text. The tables feed one command each to the key reader and compare the key, whether it
 * covers the whole command, or the blocker. The remaining tests check the cutting into
 * sub-commands and words, and the blanking of quoted text.
 */
import { expect, test } from "vitest";
import { deriveCommandKey } from "./commandKeys.ts";
import { shellTokens, splitSubcommands, unbalancedQuotes } from "./commandText.ts";
import { maskQuotedText } from "./maskedText.ts";

// In `nice -n 5 ls` only `nice` is skipped as a wrapper, so `-n` is taken for the program and the
// words left over make covers false.
test.each([
  ["git -C /repo --no-pager status -s", "git status", false],
  ["git status", "git status", true],
  ["git remote -v", "git remote -v", true],
  ["git config --global --get user.name", "git config --get", true],
  ["git config --get 'a;b'", "git config --get", false],
  ["git log --oneline -n 20", "git log (metadata)", true],
  ["git log --format='%H %s'", "git log (metadata)", true],
  ["git log --format=%(trailers)", "git log", false],
  ["git log -p", "git log", false],
  ["git diff", "git diff (worktree)", true],
  ["git diff --cached", "git diff (worktree)", true],
  ["git diff --stat HEAD~1", "git diff (metadata)", true],
  ["git -C ../other diff", "git diff", true],
  ["npm run --silent build", "npm run build", true],
  ["pnpm --filter web test", "pnpm test", true],
  ["docker compose up -d", "docker compose up", false],
  ["FOO=1 env time ls -la", "ls", false],
  ["nice -n 5 ls", "-n", false],
  ["node -v", "node --version", true],
  ["git --help", "git --help", true],
  ["git --version", "git", true],
])("%s is %s", (command, key, covers) => {
  // toEqual ignores undefined properties, so a blocker that is present but undefined passes here.
  expect(deriveCommandKey(command)).toEqual({ key, covers });
});

test.each([
  ["git config user.name", "value", "user.name"],
  ["docker run alpine ls", "opaque_group", "docker run"],
  ["docker run -it alpine", "option", "-it"],
  ["FOO=1", "no_program", ""],
])("%s has no key", (command, kind, token) => {
  expect(deriveCommandKey(command)).toEqual({ key: "", covers: false, blocker: { kind, token } });
});

test("a line is cut where a shell cuts it", () => {
  expect(splitSubcommands(`a 2>&1 | b && c & d; e "x; y" \\; z\nf &> g`)).toEqual([
    "a 2>&1",
    "b",
    "c",
    "d",
    `e "x; y" \\; z`,
    "f &> g",
  ]);
  // A backslash escapes nothing between single quotes: `'it\'` closes, and the last quote is left
  // over.
  expect(unbalancedQuotes("echo 'it\\'s'")).toBe(true);
  expect(shellTokens("a 'b")).toEqual([{ value: "", safe: false }]);
  expect(shellTokens(`a='b c' "$d" \\e`).map(({ safe }) => safe)).toEqual([true, false, false]);
});

// Blanks replace quoted text one for one, quotes included, so `"rm it"` becomes seven and
// positions stay the same.
test.each([
  [`git commit -m "rm it"`, "git commit -m        ", "git commit -m        "],
  [`bash -lc "rm 'x'"`, `bash -lc "rm 'x'"`, `bash -lc "rm    "`],
  [`echo "rm" 'tee'`, `echo "rm" 'tee'`, `echo${" ".repeat(11)}`],
  [`echo "$(rm)" -m 'x'`, `echo "$(rm)" -m 'x'`, `echo "$(rm)" -m    `],
  [`a; gh pr create --title 'x'`, `a; gh pr create --title    `, `a; gh pr create --title    `],
])("patterns see of %s", (command, names, syntax) => {
  expect(maskQuotedText(command, "program-name")).toBe(names);
  expect(maskQuotedText(command, "shell-syntax")).toBe(syntax);
});

test("a long line with many quotes is read once", () => {
  // At 50,000 repeats, the last piece makes 900,000 characters, where rereading the rest from each
  // quote would grow quadratically.
  for (const piece of [`-a"x"`, "-m 'x' ", "'", `git commit -m "x" `]) {
    expect(maskQuotedText(piece.repeat(50_000), "program-name").length).toBeGreaterThan(0);
  }
});
