/** What a call of a connector's tool needs, and what the connector was reviewed for. */
import path from "node:path";
import type { ConnectorCatalogEntry } from "../../../common/connectors/connectorEntry.ts";
import { isRecord, trimmed, type UnknownRecord } from "../../../common/records.ts";
import type {
  CapabilityProvision,
  CapabilityRequirement,
  CapabilityUse,
  WorkEffect,
} from "../../../common/tools/capability.ts";
import { requiresWithCredentials } from "../../../common/tools/toolRequirements.ts";
import { pathInsideRoot } from "../../core/files/paths.ts";
import { makeProvision, provisionVersion } from "../../safety/contracts/provisions.ts";
import type { OperationClass } from "../operations/operationClass.ts";

/**
 * The requirement says what one call needs, the provision what the connector may have, and the use
 * what the call is about to do.
 */
export interface CallBounds {
  requirement: CapabilityRequirement;
  provision: CapabilityProvision;
  use: CapabilityUse;
}

export interface ReviewedBounds {
  filesystemRoots: string[];
  /** Null: any. */
  networkDomains: string[] | null;
  process: boolean;
}

/** Where calls of a connector go, as contracts name it. */
export function connectorDestination({ id, prefix, run }: ConnectorCatalogEntry): string {
  // A remote connector is named by its address; one without an address by its credential name,
  // such as "connector:notes".
  return run?.url ?? connectorCredential({ id, prefix });
}

export function connectorCredential({ id, prefix }: Pick<ConnectorCatalogEntry, "id" | "prefix">): string {
  // An empty id also falls back to the prefix.
  return `connector:${id || prefix}`;
}

export function reviewedConnectorBounds(connector: ConnectorCatalogEntry, tool: string): ReviewedBounds {
  const { run } = connector;
  const entry = reviewedEntry(connector, tool);
  const host = run?.url && URL.canParse(run.url) ? [new URL(run.url).hostname] : [];
  // An entry that has the member decides, even with null, which stands for any domain. Only when
  // the member is absent does the connector's own host count, so a plain ?? would wrongly turn
  // null into the host.
  const domains = entry && Object.hasOwn(entry, "networkDomains") ? entry.networkDomains : host;
  // Relative roots start from the connector's working folder, or from the process's own when none
  // is set.
  return {
    filesystemRoots: texts(entry?.filesystemRoots).map((root) => path.resolve(run?.cwd ?? "", root)),
    networkDomains: domains === null ? null : texts(domains),
    process: entry?.process === true,
  };
}

/** Works out once what is the same for all calls of a tool. */
export function callBoundsOf(
  connector: ConnectorCatalogEntry,
  tool: string,
  operation: string,
  { verb, effects }: Pick<OperationClass, "verb" | "effects">,
): (args: UnknownRecord, folder?: string) => CallBounds {
  const { id, run, requires, distribution, mcpCapabilityManifest, mcpCapabilityBindings } = connector;
  const bindings = ownMember(mcpCapabilityBindings, tool);
  const entry = reviewedEntry(connector, tool);
  const reviewed = reviewedConnectorBounds(connector, tool);
  const writableRoots = texts(run?.confinement?.filesystem?.writableRoots).map((root) => path.resolve(root));
  // The candidates are the reviewed roots, or the writable ones when the tool has no entry. Each
  // must also pass against at least one writable root, so a review can't widen the confinement,
  // and without writable roots the list is empty.
  const allowedRoots = (entry ? reviewed.filesystemRoots : writableRoots).filter((root) =>
    writableRoots.some((writable) => pathInsideRoot(writable, root)),
  );
  // The mere presence of networkDomains in the entry counts here, whatever its value.
  const needsNetwork =
    requires?.network === true ||
    Boolean(run?.url) ||
    (entry !== undefined && Object.hasOwn(entry, "networkDomains"));
  // Only a connector distributed as "mcpb" that brings a manifest or bindings has to have a
  // reviewed entry; the requirement is compared with the provision's reviewedManifest.
  const needsReview =
    distribution?.format === "mcpb" && Boolean(mcpCapabilityManifest || mcpCapabilityBindings);
  const workEffects: WorkEffect[] = [
    ...(effects.includes("filesystem") ? ([verb === "delete" ? "write" : "read"] as const) : []),
    ...(effects.includes("remote") || effects.includes("network") ? (["network"] as const) : []),
  ];
  const credentials = requiresWithCredentials(requires, [connectorCredential(connector)]).credentials;
  // Made once and shared by all calls of the tool, so it must not depend on arguments.
  const provision = makeProvision({
    backend: "mcp-reviewed-manifest",
    approvals: "interactive",
    cancellation: "abortable",
    confinement: writableRoots.length > 0 ? "contract-roots" : "none",
    network: needsNetwork ? "allowed" : "denied",
    persistence: "session",
    effects: workEffects,
    ...(allowedRoots.length > 0 && { filesystemRoots: allowedRoots }),
    networkDomains: reviewed.networkDomains,
    process: reviewed.process,
    reviewedManifest: entry !== undefined,
    reason: `reviewed connector bounds for ${id}`,
  });

  // Only what the arguments name is worked out here. The bindings tell which arguments hold paths,
  // domains or commands.
  return (args, folder = "") => {
    const named = (paths: readonly string[] | undefined) =>
      texts((paths ?? []).flatMap((argument) => argumentsAt(args, argument)));
    // With no working folder set and "/work" as the folder, "a.txt" becomes "/work/a.txt". An
    // empty working folder is passed over too.
    const filesystemRoots = named(bindings?.filesystem).map((file) => path.resolve(run?.cwd || folder, file));
    const networkDomains = named(bindings?.domains);
    // Either the value true or a text that isn't blank starts a process; an argument left out
    // doesn't.
    const startsProcess = (bindings?.process ?? [])
      .flatMap((argument) => argumentsAt(args, argument))
      .some((value) => value === true || trimmed(value) !== "");
    // A call that names a domain needs the network even if its connector otherwise doesn't.
    const network = needsNetwork || networkDomains.length > 0;
    // Spread into both the requirement and the use, so that the two can't differ. Empty lists are
    // left out altogether.
    const namedBounds = {
      ...(filesystemRoots.length > 0 && { filesystemRoots }),
      ...(networkDomains.length > 0 && { networkDomains }),
    };
    return {
      provision,
      requirement: {
        version: provisionVersion,
        approvals: "interactive",
        cancellation: "abortable",
        confinement: filesystemRoots.length > 0 ? "contract-roots" : "none",
        network,
        persistence: "session",
        effects: workEffects,
        filesystem: filesystemRoots.length > 0 ? "write-roots" : "none",
        ...namedBounds,
        process: startsProcess ? "required" : "none",
        reviewedManifest: needsReview ? "required" : "none",
        enforcement: "required",
      },
      use: {
        operation,
        destinations: [connectorDestination(connector)],
        credentials,
        network,
        delegates: false,
        ...namedBounds,
        ...(startsProcess && { process: true }),
      },
    };
  };
}

/**
 * The tool's own entry replaces the one for "*" as a whole; the two are never merged.
 */
function reviewedEntry({ mcpCapabilityManifest: manifest }: ConnectorCatalogEntry, tool: string) {
  return ownMember(manifest, tool) ?? ownMember(manifest, "*");
}

export function ownMember<T>(table: Readonly<Record<string, T>> | undefined, name: string): T | undefined {
  // Looks only at own members: a tool called "constructor" would otherwise find what every object
  // inherits.
  return table && Object.hasOwn(table, name) ? table[name] : undefined;
}

/** What stands at a dotted path in the arguments; each item when that is a list. */
function argumentsAt(args: unknown, dotted: string): unknown[] {
  // For {files: [{path: "a"}]}, "files.0.path" gives ["a"] and "files" the list itself. A step
  // that leads nowhere yields [undefined], not an empty list, so callers must drop blanks.
  let value = args;
  for (const segment of dotted.split(".")) {
    const holder = Array.isArray(value) || isRecord(value) ? (value as UnknownRecord) : {};
    value = Object.hasOwn(holder, segment) ? holder[segment] : undefined;
  }
  return Array.isArray(value) ? value : [value];
}

function texts(values: unknown): string[] {
  // Anything but a list counts as empty. Blank items go, while the rest stay as they were, spaces
  // included.
  return Array.isArray(values) ? values.filter((value) => trimmed(value) !== "") : [];
}
