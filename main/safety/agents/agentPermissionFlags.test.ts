/*
 * Checks how a contract turns into the permissions and arguments of two coding-agent programs.
 * Each contract passes through authorizeContract first, so that the tests see its effective form,
 * with folders as absolute paths below or beside cwd. Only the resulting texts and settings are
 * compared; no agent is started.
 */
import { tmpdir } from "node:os";
import { expect, test } from "vitest";
import { authorizeContract } from "../contracts/capabilityContracts.ts";
import { claudePermissions, codexContractArgs, frontierAgents, ruleRoot } from "./agentPermissionFlags.ts";

const cwd = `${tmpdir()}/mivo-no-such-project`;

/**
 * The network is granted in each of these contracts, so where a result has it closed, the
 * operations or the lack of hosts did that.
 */
function contract(operations: string[], ...destinations: string[]) {
  const requested = {
    version: 1,
    operations,
    destinations,
    credentials: [],
    network: true,
    delegationDepth: 0,
  };
  return authorizeContract(requested, { authorization: { id: "a" }, baseDestination: cwd }).effective;
}

/** The value that a run of codex is given for a key. */
const configured = (args: readonly string[], key: string) =>
  args.find((arg) => arg.startsWith(`${key}=`))?.slice(key.length + 1);

test("an agent that may only read gets no way to write", () => {
  const reading = contract(["filesystem.read", "process.execute"], ".");
  const root = reading.destinations[0] as string;
  // Only the named keys are compared, but lists must match whole, so one tool or rule too many
  // fails. The root starts with a slash itself, which makes two in each rule.
  expect(claudePermissions(reading, cwd)).toMatchObject({
    tools: ["Read", "Glob", "Grep", "Bash"],
    allow: [`Read(/${root})`, `Read(/${root}/**)`, `Glob(/${root}/**)`, `Grep(/${root}/**)`],
    settings: {
      permissions: { deny: ["Agent"] },
      sandbox: {
        enabled: true,
        allowUnsandboxedCommands: false,
        filesystem: { allowRead: [root], denyWrite: [root], allowWrite: [] },
        network: { allowedDomains: [], strictAllowlist: true },
      },
    },
    additionalDirectories: [],
  });
  const args = codexContractArgs(reading, cwd);
  expect(configured(args, "permissions.mivo_contract.filesystem")).toBe(
    `{ ":minimal"="read", "${root}"="read" }`,
  );
  expect(configured(args, "permissions.mivo_contract.network.enabled")).toBe("false");
});

test("the network is open to the declared hosts alone", () => {
  const remote = ["process.execute", "remote.read", "remote.write"];
  // The hosts are given out of order and one with a port, and come out sorted and without it.
  const args = codexContractArgs(contract(remote, ".", "https://b.com", "https://a.com:8443"), cwd);
  expect(configured(args, "permissions.mivo_contract.network.domains")).toBe(
    '{ "a.com"="allow", "b.com"="allow" }',
  );
  expect(configured(args, "tools.web_search")).toContain('allowed_domains = ["a.com", "b.com"]');
  const nowhere = codexContractArgs(contract(remote, "."), cwd);
  expect(configured(nowhere, "permissions.mivo_contract.network.enabled")).toBe("false");
  expect(configured(nowhere, "tools.web_search")).toBe("false");
});

test("a folder's name can't add permissions", () => {
  // Pasted in as it is, this name would close its own string and add /etc as a second writable
  // folder.
  const hostile = contract(["filesystem.write"], `a"="write", "/etc\n\\\x7f`);
  expect(configured(codexContractArgs(hostile, cwd), "permissions.mivo_contract.filesystem")).toBe(
    String.raw`{ ":minimal"="read", "${hostile.destinations[0]?.split('"')[0]}\"=\"write\", \"/etc\n\\\u007f"="write" }`,
  );
  // A drive letter has no slash in front, so both are added.
  expect(ruleRoot("C:\\work")).toBe("//C:/work");
});

test("folders elsewhere are added, and a prompt is never an option", () => {
  // The first folder is inside cwd and needs no mention; only the one beside it must be added.
  const two = contract(["filesystem.read"], "in", "../other");
  const args = frontierAgents.claude.args("--help", { capabilityContract: two, cwd });
  expect(args.slice(0, 2)).toEqual(["-p", " --help"]);
  expect(args.slice(-2)).toEqual(["--add-dir", two.destinations.find((root) => root.endsWith("other"))]);
  expect(frontierAgents.codex.args("Fix it", { effort: "low" })).toEqual([
    ...["exec", "-c", "model_reasoning_effort=low", "Fix it"],
  ]);
});
