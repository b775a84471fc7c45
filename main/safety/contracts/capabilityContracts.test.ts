/*
 * Checks how capability contracts are normalized, authorized, stored and held against a use. The
 * tests share one temporary folder with a project in it, made when the module loads and removed
 * after the last test. Two helpers build a valid request and authorize it, so that each test names
 * only the fields it changes. Some tests create links in the shared project, which matters for
 * tests that resolve paths there later.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import {
  authorizeContract,
  checkCapabilityUse,
  normalizeContract,
  revalidateContract,
} from "./capabilityContracts.ts";

/**
 * Contracts hold real paths, and the temporary folder may itself lie behind a link, so the
 * expected paths have to start from the real one.
 */
const root = realpathSync(mkdtempSync(join(tmpdir(), "mivo-contracts-")));
const project = join(root, "project");
mkdirSync(project);
afterAll(() => rmSync(root, { recursive: true, force: true }));

const authorization = { id: "turn:1", source: "human" };
const request = (fields: Record<string, unknown> = {}) => ({
  version: 1,
  operations: ["write_file", "read_file"],
  destinations: ["."],
  credentials: ["github"],
  network: false,
  delegationDepth: 1,
  ...fields,
});
/**
 * The options are spread last, so a test can replace the authorization itself, as the case with a
 * blank id does.
 */
const authorize = (fields: Record<string, unknown> = {}, options: Record<string, unknown> = {}) =>
  authorizeContract(request(fields), { authorization, baseDestination: project, ...options }).effective;

test("the id stands for the authority, whatever the order it was written in", () => {
  // The quote, line break and accent in the credential make the fixed id below depend on how such
  // characters are encoded, and the capitals in the address on how it is normalized.
  const contract = (operations: string[]) =>
    authorize({
      operations,
      destinations: ["HTTPS://A.com/"],
      credentials: ['x\n"é'],
      network: true,
      delegationDepth: 0,
    });
  expect(contract(["b", " a", "b"])).toEqual(contract(["a", "b"]));
  // Stored contracts carry this id.
  expect(contract(["a", "b"]).id).toBe("cap_e5083cc1b76f4b5f1a8d1add");
});

// Apart from null, each row spoils one field of a valid request, so the message can stem from
// nothing else. A depth of 9 is just past the limit of 8.
test.each([
  [null, "capability contract must be an object"],
  [request({ note: "" }), "capability contract contains unknown field: note"],
  [request({ version: 2 }), "capability contract version must be 1"],
  [request({ network: 1 }), "capability contract network must be a boolean"],
  [
    request({ delegationDepth: 9 }),
    "capability contract delegationDepth must be an integer from 0 through 8",
  ],
  [request({ operations: [] }), "capability contract operations must declare at least one value"],
  [
    request({ credentials: "github" }),
    "capability contract credentials must be an array of at most 128 strings",
  ],
  [request({ destinations: ["/x", " "] }), "capability contract destinations contains an invalid value"],
])("%j is no contract", (value, message) => {
  expect(() => normalizeContract(value)).toThrow(
    expect.objectContaining({ code: "invalid_contract", message }),
  );
});

test("neither the home folder nor credentials may be handed out, not even by a link", () => {
  const link = join(project, "link");
  symlinkSync(homedir(), link);
  // The root folder is refused because the home folder lies in it, and the link because it is
  // followed before the check.
  for (const destination of [homedir(), "/", link]) {
    expect(() => authorize({ destinations: [destination] })).toThrow(/contains the home directory/);
  }
  // This folder was never created: the path alone is enough for a refusal. The pattern also
  // demands that the reason in brackets doesn't end with a full stop.
  expect(() => authorize({ destinations: [join(root, ".ssh")] })).toThrow(
    /is credential material \(.*[^.]\);/,
  );
  // The project is shared, so the link to the home folder shouldn't outlive this test.
  rmSync(link);
});

// The parents here are authorized while the tests are collected, before any test runs. A child
// needs a smaller depth than its parent: 1 under the default 1 is refused, and so is 0 under 0,
// since such a parent may not delegate at all. The later rows use depth 0 under 1, so that only
// the network or the destination can fail.
test.each([
  [{}, { authorization: { id: " " } }, "authorization_required"],
  [{}, { availableOperations: ["read_file"] }, "undeclared_operation"],
  [{}, { availableDestinations: [join(project, "sub")] }, "destination_out_of_scope"],
  [{}, { availableCredentials: [] }, "credential_out_of_scope"],
  [{ network: true }, { networkAllowed: false }, "network_out_of_scope"],
  [{ delegationDepth: 2 }, { maxDelegationDepth: 1 }, "delegation_depth_exceeded"],
  [{ delegationDepth: 1 }, { parent: authorize() }, "delegation_depth_exceeded"],
  [{ delegationDepth: 0 }, { parent: authorize({ delegationDepth: 0 }) }, "delegation_depth_exceeded"],
  [{ delegationDepth: 0, network: true }, { parent: authorize() }, "network_out_of_scope"],
  [{ delegationDepth: 0, destinations: [root] }, { parent: authorize() }, "destination_out_of_scope"],
  [{ network: true }, { previous: authorize() }, "reauthorization_required"],
])("more than is available is refused: %j under %j", (fields, options, code) => {
  expect(() => authorize(fields, options)).toThrow(expect.objectContaining({ code }));
});

test("a child holds at most what its parent does", () => {
  const parent = authorize({ delegationDepth: 2 });
  // The child's default depth of 1 fits under 2, and "sub/new" is resolved against the project
  // although it doesn't exist yet.
  const child = authorize({ destinations: ["sub/new"], operations: ["read_file"] }, { parent });
  expect(child).toMatchObject({ parentId: parent.id, destinations: [join(project, "sub/new")] });
});

test("a stored contract counts only while it says what was authorized", () => {
  const stored = JSON.parse(JSON.stringify(authorize({ destinations: ["later"] })));
  expect(revalidateContract(stored)).toEqual(stored);
  expect(() => revalidateContract({ ...stored, network: true })).toThrow(/id does not match its authority/);
  // When the contract was authorized, "later" didn't exist and stood for itself. Now the same path
  // leads to the folder around the project, so the stored id no longer fits, though no field was
  // edited.
  symlinkSync(root, join(project, "later"));
  expect(() => revalidateContract(stored)).toThrow(/id does not match its authority/);
});

test.each([
  [{ operation: "run_command" }, "undeclared_operation"],
  [{ destinations: ["../other"] }, "destination_out_of_scope"],
  [{ destinations: ["https://a.com"] }, "destination_out_of_scope"],
  [{ credentials: ["ssh"] }, "credential_out_of_scope"],
  [{ network: true }, "network_out_of_scope"],
  [{ delegates: true }, "delegation_depth_exceeded"],
])("a use of more than the contract declares is refused: %j", (fields, code) => {
  // The base is valid on its own, so each row's field alone causes the refusal. "../other" lands
  // beside the project, and any delegation is too much at depth 0.
  const use = { operation: "read_file", baseDestination: project, ...fields };
  expect(() => checkCapabilityUse(authorize({ delegationDepth: 0 }), use)).toThrow(
    expect.objectContaining({ code }),
  );
});

// "b" and "./b" are one place, and the result is sorted. Omitted fields come back as empty or
// false. An unknown field such as note is kept here, while normalizeContract refuses it in a
// contract.
test("a checked use names real places and keeps what else it carries", () => {
  const use = {
    operation: " read_file ",
    destinations: ["b", "./b", "a"],
    baseDestination: project,
    note: 1,
  };
  expect(checkCapabilityUse(authorize(), use)).toEqual({
    operation: "read_file",
    destinations: [join(project, "a"), join(project, "b")],
    credentials: [],
    network: false,
    delegates: false,
    note: 1,
  });
});
