/*
 * Follows secrets through a command-line connector, from the lookup to what the command prints,
 * streams and saves. Two tests run a made-up connector whose single operation returns a fixed
 * line. The others try the stream filter and the environment lookup by themselves.
 */
import { readFileSync } from "node:fs";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../../testing/temporaryFolder.ts";
import { type CliConnectorDefinition, cliConnectorTools } from "./cliConnector.ts";
import { createSecretFilter, envSecretLookup, parseConnectorSecrets } from "./connectorSecrets.ts";

/**
 * The three ways to declare a secret stand side by side. `SHOP_HINT` is never supplied, and as it
 * isn't required, the call goes on.
 */
const connector = (line: string): CliConnectorDefinition => ({
  id: "shop",
  title: "Shop",
  trust: "publisher",
  requires: {},
  secrets: [{ key: "SHOP_KEY", env: "SHOP_TOKEN" }, "SHOP_KEY", { name: "SHOP_HINT", required: false }],
  operations: [{ name: "look", verb: "read", description: "Looks", argv: () => line }],
});

test("a secret reaches the command alone: not what it prints, streams or leaves behind", async () => {
  // The 30000 hyphens make the output long enough to be saved to a file, which is then checked as
  // well.
  const [look] = cliConnectorTools(
    connector(`node -e '${"process.stdout.write(process.env.SHOP_TOKEN + " + '"-".repeat(30000)'})'`),
  );
  const workspaceDir = temporaryFolder();
  let streamed = "";
  const result = await look?.run(
    {},
    {
      workspaceDir,
      secretLookup: (key) => (key === "SHOP_KEY" ? "opensesame" : undefined),
      onToolOutput: (chunk) => {
        streamed += chunk;
      },
    },
  );
  expect(result?.output).toMatch(/^«redacted»-+/);
  expect(streamed).toBe(`«redacted»${"-".repeat(30000)}`);
  const [, saved = ""] = /saved to (\S+?\.txt)/.exec(result?.output ?? "") ?? [];
  expect(readFileSync(saved, "utf8")).toBe(streamed);
});

test("a secret that comes in pieces is taken out, the longest first", () => {
  let passed = "";
  const filter = createSecretFilter(["open", "opensesame", "abc"], (text) => {
    passed += text;
  });
  // One character at a time, so no secret arrives whole. `open` must wait until it is clear that
  // `opensesame` doesn't follow, and it is found inside `reopened` too.
  for (const char of "abc opensesame reopened") filter.write(char);
  filter.end();
  expect(passed).toBe("abc «redacted» re«redacted»ed");
});

test("a secret is looked for under its variable, then under its own name", () => {
  const secrets = parseConnectorSecrets([{ key: "KEY", env: "TOKEN" }]);
  // An empty variable counts as unset, so the lookup moves on to the next name.
  expect(envSecretLookup(secrets, { TOKEN: "", KEY: "b" })("KEY")).toBe("b");
  expect(envSecretLookup(secrets, { TOKEN: "a", KEY: "b" })("KEY")).toBe("a");
});

test("Windows would put a secret into the command line", async () => {
  // The lower case and the substring form must both be recognised.
  const [look] = cliConnectorTools(connector("echo %shop_token:~0,3%"));
  expect(await look?.run({}, { platform: "win32", secretLookup: () => "opensesame" })).toMatchObject({
    error: true,
    output: expect.stringContaining("%shop_token%"),
  });
});
