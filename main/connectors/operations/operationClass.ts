/** What an operation of a connector does, judged in the same way for every kind of connector. */
import type { ConnectorCatalogEntry } from "../../../common/connectors/connectorEntry.ts";
import type { ToolTier } from "../../../common/tools/toolAssessment.ts";
import type { ToolSideEffect } from "../../../common/tools/toolDefinition.ts";
import { maxTier } from "../../tools/registry/toolLevels.ts";
import type { McpToolAnnotations } from "../clients/mcpClient.ts";

const tierOfVerb = {
  delete: "danger",
  update: "prompt",
  create: "prompt",
  read: "safe",
  execute: "prompt",
  unknown: "prompt",
} as const satisfies Record<string, ToolTier>;

export type ConnectorVerb = keyof typeof tierOfVerb;

/** The first list that holds a word of a name decides, so that the riskier ones come first. */
const wordsOfVerb: readonly [verb: ConnectorVerb, words: ReadonlySet<string>][] = (
  [
    [
      "delete",
      "delete remove destroy drop purge clear erase revoke uninstall truncate wipe discard cancel close kill",
    ],
    [
      "update",
      "update set edit modify patch rename move replace write overwrite toggle enable disable approve assign merge put upsert sync",
    ],
    [
      "create",
      "create add append insert new upload post send import generate register make build start spawn open copy duplicate submit",
    ],
    [
      "read",
      "get read list search find fetch show describe query lookup view count export download inspect status info head has is check preview",
    ],
  ] as const
).map(([verb, words]) => [verb, new Set(words.split(" "))]);

export interface OperationClass {
  verb: ConnectorVerb;
  tier: ToolTier;
  effects: ToolSideEffect[];
  readOnly: boolean;
  destructive: boolean;
}

export interface Operation {
  name?: string;
  description?: string;
  annotations?: McpToolAnnotations | null;
  /** What the connector itself declares. */
  verb?: unknown;
  /** The kind of effect that it has when it changes something. */
  effect?: ToolSideEffect;
}

export function classifyConnectorVerb({
  name = "",
  description = "",
  annotations,
  verb: declared,
  effect = "filesystem",
}: Operation): OperationClass {
  const verb = knownVerb(declared) ?? annotatedVerb(annotations) ?? namedVerb(name, description);
  return {
    verb,
    tier: tierOfVerb[verb],
    effects: verb === "read" ? [] : [effect],
    readOnly: verb === "read",
    destructive: verb === "delete",
  };
}

export function verbFromName(name: string): ConnectorVerb {
  const words = name
    .replace(/([a-z0-9])([A-Z])/g, "$1 $2")
    .replace(/[^A-Za-z0-9]+/g, " ")
    .trim()
    .toLowerCase()
    .split(" ");
  const verbOf = (candidates: readonly string[]) =>
    wordsOfVerb.find(([, known]) => candidates.some((word) => known.has(word)))?.[0];
  return verbOf(words.slice(0, 1)) ?? verbOf(words) ?? "unknown";
}

/** The care that a connector's tools need whatever they do. */
export function connectorTier({
  trust,
  tierFloor,
}: Pick<ConnectorCatalogEntry, "trust" | "tierFloor">): ToolTier {
  const tier = trust === "builtin" ? "safe" : "prompt";
  return tierFloor ? maxTier(tier, tierFloor) : tier;
}

export function connectorReachesNetwork(
  connector: Pick<ConnectorCatalogEntry, "requires"> | null,
  effects: readonly ToolSideEffect[] = [],
): boolean {
  return connector?.requires?.network === true || effects.includes("remote") || effects.includes("network");
}

function knownVerb(value: unknown): ConnectorVerb | null {
  return typeof value === "string" && Object.hasOwn(tierOfVerb, value) ? (value as ConnectorVerb) : null;
}

function annotatedVerb(annotations: Operation["annotations"]): ConnectorVerb | null {
  if (annotations?.destructiveHint === true) return "delete";
  if (annotations?.readOnlyHint === true) return "read";
  return annotations?.readOnlyHint === false ? "update" : null;
}

/** A description is free text: it can warn of a change, but never vouch that there is none. */
function namedVerb(name: string, description: string): ConnectorVerb {
  const verb = verbFromName(name);
  if (verb !== "unknown") return verb;
  const described = verbFromName(description);
  return described === "read" ? "unknown" : described;
}
