/*
 * Feeds small hand-made connectors, states and installations to buildRuntimeComposition and checks
 * which findings come out, and in which order. A second test checks how a remote connector's
 * address is shown.
 */
import { expect, test } from "vitest";
import type { ConnectorCatalogEntry } from "../../../common/connectors/connectorEntry.ts";
import type { ConnectorConnectionState } from "../../../common/connectors/connectorState.ts";
import type { PublicInstallation } from "../../../common/connectors/distribution.ts";
import { buildRuntimeComposition } from "./runtimeComposition.ts";

/**
 * Requires confinement, so each case that uses it unchanged needs a confined state or an override
 * to stay without a confinement finding.
 */
const connector: ConnectorCatalogEntry = {
  id: "shop",
  title: "Shop",
  kind: "mcp",
  summary: "",
  run: {
    command: "shop",
    confinement: { filesystem: { writableRoots: ["/w"] }, enforcement: "required" },
  },
};
/**
 * The key ties it to the installation below; without one a connector counts as built-in.
 */
const installed = { ...connector, distribution: { keyId: "k" } };
const source = { id: "a", label: "Mine", type: "generic-registry" };
const override = { grantedBy: "me", grantedAt: "2026-01-01" };
/**
 * Holds only what the cases need, hence the cast.
 */
const installation = { keyId: "k", source, manifest: { name: "shop" } } as PublicInstallation;
/**
 * The connection is up at either level, so the findings depend on the confinement alone. The tool
 * names are out of order on purpose.
 */
const state = (level: "partial" | "unavailable"): ConnectorConnectionState => ({
  connectorId: "shop",
  status: "connected",
  toolCount: 2,
  toolNames: ["b", "a"],
  error: null,
  confinement: {
    level,
    backend: "none",
    reason: "no sandbox here",
    scope: { filesystem: level === "partial" ? "write-roots" : "none", network: "allowed" },
  },
});

/**
 * The installation has neither publisher nor signer, and what is absent counts as unverified.
 */
const unverified = ["publisher-unverified", "signature-unverified"];
// Each row gives a name, the connectors, their states, the installations and the expected codes.
// The order of codes matters: confinement comes before provenance.
test.each<[string, ConnectorCatalogEntry[], ConnectorConnectionState[], PublicInstallation[], string[]]>([
  ["an own connector that asks for nothing", [{ ...connector, run: { command: "x" } }], [], [], []],
  ["one that wasn't started", [connector], [], [], ["confinement-not-enforced"]],
  ["one that was blocked", [connector], [state("unavailable")], [], ["confinement-required-unavailable"]],
  ["a confined one", [installed], [state("partial")], [installation], unverified],
  [
    "one that the user let run",
    [installed],
    [state("unavailable")],
    [{ ...installation, confinementOverride: override }],
    ["confinement-override", ...unverified],
  ],
  [
    "one whose leave isn't needed any more",
    [installed],
    [state("partial")],
    [{ ...installation, confinementOverride: override }],
    unverified,
  ],
  ["one of unknown origin", [installed], [state("partial")], [], ["provenance-missing"]],
  ["an installation without a connector", [], [], [installation], ["installed-not-composed"]],
])("what is found of %s", (_, connectors, states, installations, codes) => {
  const { findings } = buildRuntimeComposition({ platform: "linux", connectors, states, installations });
  expect(findings.map(({ code }) => code)).toEqual(codes);
});

// Path and query of an address may hold secrets, so they mustn't show up.
test("a remote connector is told by its host alone", () => {
  const run = { transport: "streamable-http", url: "https://a.test/secret?key=1" } as const;
  const { components } = buildRuntimeComposition({
    platform: "linux",
    connectors: [{ ...connector, run }],
    states: [state("partial")],
    installations: [],
  });
  // The operations come back sorted, although the state lists b before a.
  expect(components).toMatchObject([{ launch: { endpoint: "https://a.test" }, operations: ["a", "b"] }]);
});
