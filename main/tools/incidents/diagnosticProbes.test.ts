/*
 * Covers the tests that tell reads from everything else, and the probes built on them. The two
 * tables judge words alone and start nothing. The later tests call the probes themselves:
 * repository lines run against an executor that gives back the line it was handed, while AWS calls
 * go to small programs put first in PATH. So the tests pin both what is refused and the exact
 * words that reach a shell or client.
 */
import { writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { programStandIn, testRepository } from "../../../testing/programStandIn.ts";
import { temporaryFolder } from "../../../testing/temporaryFolder.ts";
import { createDiagnosticProbes } from "./diagnosticProbes.ts";
import { isDiagnosticAwsRead, repoProbeAllowed } from "./readTests.ts";

// Two tests put a folder in front of PATH; without this, the later ones would still find its aws
// program.
afterEach(() => vi.unstubAllEnvs());
/**
 * settingsSources names no source for awsRegion, so AWS_REGION from the environment goes before
 * the region given here.
 */
const settings = { awsProfile: "", awsRegion: "us-west-2", settingsSources: {} };

test.each([
  ["logs filter-log-events --log-group-name /aws/x --filter-pattern timeout", true],
  ["sts get-caller-identity", true],
  ["s3 ls", false],
  ["constructor name", false],
  ["logs describe-log-groups --prof other", false],
  ["logs describe-log-groups --output=text", false],
  ["logs describe-log-groups --no-verify-ssl-x", false],
  ["logs filter-log-events --filter-pattern file:///etc/passwd", false],
  ["ec2 describe-instances --filters Name=x,Values@=fileb://key", false],
])("aws %s: %s", (line, isRead) => {
  expect(isDiagnosticAwsRead(line.split(" "))).toBe(isRead);
});

// These lines are judged as text, with no folder at hand. Quotes matter: the bar in
// 'timeout|refused' belongs to the pattern, while the bare one in "rg x | sh" starts a second
// program.
test.each([
  ["git log --oneline -20", true],
  ["git logs", false],
  ["git remote -v", true],
  ["git remote -v update", false],
  ['git log --out""put=x', false],
  ["rg --pre cat x", false],
  ["rg x | sh", false],
  ["rg x &", false],
  ["cat a\nrm a", false],
  ["grep $HOME x", false],
  ['grep "$(rm a)" x', false],
  ['grep "`rm a`" x', false],
  ["rg 'timeout|refused'", true],
  ['rg "a|b$"', true],
  ["git log --grep='fix(core)'", true],
  ["gh release list", true],
  ["gh release delete v1", false],
  ["kubectl delete pod x", false],
  ["constructor", false],
])("a first look at %s: %s", (line, isRead) => {
  expect(repoProbeAllowed(line)).toBe(isRead);
});

test("a probe runs as it was judged, and only when it reads nothing but the folder", async () => {
  const { root, git, write } = testRepository();
  for (const name of ["a.txt", "b c.txt", ".hidden.txt"]) write(name, `${name}\n`);
  write(".env", "KEY=sk_live_1234567890abcdef\n");
  // The executor returns its command as output, so each expectation sees the line that would have
  // run, or the refusal in its place.
  const run = async (line: string) => {
    const probes = createDiagnosticProbes({
      settings: () => settings,
      exec: async ({ command, cwd = "" }) => ({
        command,
        cwd,
        exitCode: 0,
        timedOut: false,
        aborted: false,
        output: command,
      }),
    });
    return (await probes.repo(line, { timeoutMs: 1000, cwd: root })).output;
  };
  // The pattern doesn't begin with a dot, so .hidden.txt is left out, and the name with a space
  // comes back quoted as one word.
  expect(await run("cat *.txt")).toBe("cat a.txt 'b c.txt'");
  // A quoted star is no file pattern: a* stays as it is although a.txt would match.
  expect(await run("git log --grep 'a*' -3")).toBe("git log --grep 'a*' -3");
  expect(await run('rg "a|b$"')).toBe("rg 'a|b$'");
  // The percent sign is not among the characters that may stand bare, so the whole word is quoted.
  expect(await run("git log --format=%h")).toBe("git log '--format=%h'");
  expect(await run("gh release view v1 --json body")).toBe("gh release view v1 --json body");
  expect(await run("kubectl top pod --containers -n web")).toBe("kubectl top pod --containers -n web");
  // With this setting git status would start the program that it names, so even a plain status is
  // no longer a mere read in this repository.
  git("config", "core.fsmonitor", "./run");
  for (const line of [
    "git status",
    "git log --ext-diff -p",
    "gh release view v1 --json body --jq env",
    "gh pr view 1 --json body --jq env",
    "kubectl top pod --kubeconfig x",
    "kubectl get secrets -o yaml",
    "jq -n env",
    "cat .env",
    "cat .e*",
    "cat ~/.bashrc",
    "ls ..",
    `grep --file=${homedir()} x a.txt`,
    `ls ${homedir()}`,
    "grep -nR key .",
    "rg --follow key",
  ]) {
    // Had the executor been reached, the output would be the line itself without "refused:".
    expect(await run(line)).toBe(`refused: \`${line}\` is not a read`);
  }
});

test("a client that doesn't end is ended", async () => {
  const folder = temporaryFolder();
  // The script ignores TERM and loops for good, so a polite request to end isn't enough to stop
  // it.
  writeFileSync(join(folder, "aws"), "#!/bin/sh\ntrap '' TERM\nwhile :; do sleep 0.1; done\n", {
    mode: 0o755,
  });
  vi.stubEnv("PATH", `${folder}:${process.env.PATH}`);
  // No reader is passed, so the default one starts a real process, found through PATH.
  const probes = createDiagnosticProbes({ settings: () => ({ ...settings, awsProfile: "dev" }) });
  expect(await probes.aws(["sts", "get-caller-identity"], { timeoutMs: 300 })).toEqual({
    ok: false,
    error: "aws gave no answer in 0.3 seconds",
  });
});

test("AWS is asked with the user's profile, by its own client", async () => {
  const aws = programStandIn("aws");
  vi.stubEnv("PATH", `${aws.folder}:${process.env.PATH}`);
  // The env given here only chooses profile and region; the client is still found through the PATH
  // stubbed above.
  const ask = (own: object, env: NodeJS.ProcessEnv) =>
    createDiagnosticProbes({ settings: () => ({ ...settings, ...own }), env }).aws(
      ["sts", "get-caller-identity"],
      { timeoutMs: 10_000 },
    );
  const own = "--output json sts get-caller-identity";
  aws.answer(
    [`--profile dev --region eu-west-1 ${own}`, '{"Account":"1"}'],
    ["--profile prod", "", 255, "\nAn error\noccurred\n"],
  );
  // The region comes out as eu-west-1 and not us-west-2, because only the environment names one on
  // purpose.
  expect(await ask({}, { AWS_PROFILE: "dev", AWS_REGION: "eu-west-1" })).toEqual({
    ok: true,
    value: { Account: "1" },
  });
  // The line breaks around the client's message are gone, the one inside it stays.
  expect(await ask({ awsProfile: "prod" }, {})).toEqual({ ok: false, error: "An error\noccurred" });
  expect(await ask({}, {})).toMatchObject({ error: expect.stringMatching(/^no AWS profile is selected\./) });
  // A profile that begins with dashes could be taken for an option, so it ends in an error.
  expect(await ask({}, { AWS_PROFILE: "--debug x" })).toMatchObject({
    error: "no valid AWS profile selected",
  });
});
