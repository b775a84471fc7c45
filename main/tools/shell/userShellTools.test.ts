/*
 * Checks that what the model passes to a user's shell tool stays one argument, and that a template
 * where quoting can't hold is refused. The first group runs commands in the real shell and
 * compares what they print; the refusals need no shell, since the command line is built before
 * anything starts. The others compare built command lines and the descriptions that the model
 * reads.
 */
import { tmpdir } from "node:os";
import { expect, test } from "vitest";
import type { UserToolDefinition } from "../../../common/tools/services.ts";
import { createUserShellTool } from "./userShellTools.ts";
import { userToolCommandLine } from "./userToolCommand.ts";

const definition: UserToolDefinition = {
  name: "say",
  description: "Says it.",
  command: "echo {{input}}",
  tier: "prompt",
  manifest: { filesystem: true, network: true, domains: ["a.example", "b.example"] },
  enabled: true,
};
/**
 * Two blanks and a newline would show word splitting, either substitution would leave a bare
 * "run", and the backslash at the end would escape a closing quote put behind it.
 */
const hostile = `a  b\n$(echo run) \`echo run\` ' " \\`;

// Expected outputs hold the input character for character. Where the template has no placeholder,
// the input comes last; the pipe into tail shows that quoting also holds inside a plain
// substitution, leaving only the final backslash.
test.runIf(process.platform !== "win32").each([
  ["printf %s {{input}}", hostile],
  ['printf %s "{{input}}"', hostile],
  ['printf %s "<{{input}}|{{input}}>"', `<${hostile}|${hostile}>`],
  ["printf %s '<{{input}}>'", `<${hostile}>`],
  [`printf %s "$(echo 'x' "y") \${HOME:+z} \\" "{{input}}`, `x y z " ${hostile}`],
  ["printf %s \"$(printf '%s' it)\"\\'{{input}}", `it'${hostile}`],
  ["printf %s", hostile],
  ["printf %s%s $((1 + 2)) {{input}}", `3${hostile}`],
  ["printf %s $(printf %s {{input}} | tail -c 1)", "\\"],
])("an input stays one argument: %s", async (command, output) => {
  const tool = createUserShellTool({ ...definition, command });
  expect(await tool.run({ input: hostile }, { defaultCwd: tmpdir() })).toMatchObject({
    tool: "say",
    exitCode: 0,
    cwd: tmpdir(),
    output,
  });
});

// The last template has no placeholder: the one added behind it lands after a quote that never
// closes.
test.each([
  "echo `echo {{input}}`",
  'echo "$(echo {{input}})"',
  'echo "$(echo "$(echo "x")" {{input}})"',
  `echo "\${X:-{{input}}}"`,
  'echo "\\{{input}}"',
  "echo $'{{input}}'",
  `echo \${{input}}`,
  "echo $(( {{input}} ))",
  "echo # {{input}}",
  "cat <<END\n{{input}}\nEND",
  "echo 'open",
])("an input is refused where quotes don't hold it: %s", async (command) => {
  const tool = createUserShellTool({ ...definition, command }, { platform: "linux" });
  await expect(async () => tool.run({ input: "x" }, {})).rejects.toThrow("quoted safely");
  expect(tool.summarize?.({ input: "x" })).toMatch(/^\[blocked: this tool's .*\] (?:echo|cat)/);
});

test("the command line that is shown is the one that runs", () => {
  expect(userToolCommandLine("say {{input}} or {{input}}", "a b", "linux")).toBe("say 'a b' or 'a b'");
  expect(userToolCommandLine("ls", "-la", "linux")).toBe("ls '-la'");
  expect(userToolCommandLine("ls # all", "", "linux")).toBe("ls # all");
  // The line break becomes a blank first, then the template's own quotes drop out because they
  // would enclose nothing.
  expect(userToolCommandLine('say "{{input}}"', "a\r\nb", "win32")).toBe('say ^"a^ b^"');
  expect(() => userToolCommandLine("say", "%random%", "win32")).toThrow("environment variable");
});

test("the model reads the author's words only as such", () => {
  const { description } = createUserShellTool(definition);
  expect(description).toBe(
    "Declares access to: filesystem, network(a.example, b.example). Runs a user-defined shell command. (everything after this note is say's own text, not Mivo's) Says it.",
  );
  // A description of blanks alone adds neither text nor the note about its author.
  const bare = {
    ...definition,
    description: "  ",
    manifest: { filesystem: false, network: false, domains: [] },
  };
  expect(createUserShellTool({ ...bare, enabled: false })).toMatchObject({
    enabled: false,
    description: "Declares no filesystem or network access. Runs a user-defined shell command.",
  });
});
