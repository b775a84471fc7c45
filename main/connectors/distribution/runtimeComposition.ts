/** Tells what the program's connectors are made of, and what the user should know about them. */
import type { ConnectorCatalogEntry } from "../../../common/connectors/connectorEntry.ts";
import type { ConnectorConnectionState } from "../../../common/connectors/connectorState.ts";
import type { PublicInstallation } from "../../../common/connectors/distribution.ts";
import type {
  RuntimeComponent,
  RuntimeComposition,
  RuntimeFinding,
  RuntimeProvenance,
} from "../../../common/connectors/runtimeComposition.ts";
import { recordOf, trimmed } from "../../../common/records.ts";
import type { ConfinementEnforcement } from "../../../common/tools/confinement.ts";
import { describeConfinement } from "../../safety/confinement/confinementBackends.ts";
import { checkLaunchConfinement, launchBlockedText } from "../../safety/contracts/provisions.ts";

/**
 * The connectors that are to run, with what is known of them. States are matched by connector id,
 * installations by key.
 */
export interface RuntimeCompositionOptions {
  platform: string;
  connectors: readonly ConnectorCatalogEntry[];
  states: readonly ConnectorConnectionState[];
  installations: readonly PublicInstallation[];
}

/**
 * Joins each connector with its state and its installation, describes it as a component, and
 * derives the findings from that component. Either partner may be missing, which is itself
 * something to report.
 */
export function buildRuntimeComposition({
  platform,
  connectors,
  states,
  installations,
}: RuntimeCompositionOptions): RuntimeComposition {
  const confinement = describeConfinement(platform);
  // Trimmed as in the lookup below, so both agree on which installation a connector belongs to.
  const composed = new Set(connectors.map(({ distribution }) => trimmed(distribution?.keyId)));
  const built = connectors.map((connector) => {
    const state = states.find(({ connectorId }) => connectorId === connector.id);
    const installation = installations.find(({ keyId }) => keyId === trimmed(connector.distribution?.keyId));
    const component = componentOf(connector, state, installation);
    return { component, findings: findingsOf(component, connector, confinement.summary) };
  });
  // Installations that no connector points to, for instance because their files were damaged and
  // they were left out of the run. Their findings come after those of the connectors.
  const unused = installations.filter(({ keyId }) => !composed.has(keyId));
  return {
    platform: { name: platform, confinement },
    components: built.map(({ component }) => component),
    findings: [
      ...built.flatMap(({ findings }) => findings),
      ...unused.map(
        ({ manifest, keyId }): RuntimeFinding => ({
          code: "installed-not-composed",
          connectorId: null,
          detail: `${manifest.name || keyId} is installed but contributed no connector to this run`,
        }),
      ),
    ],
  };
}

/**
 * Fills every gap with a definite value: blank texts become null, and a connector without a state
 * is not-connected. The tool names are copied before sorting, as sorting would change the caller's
 * state.
 */
function componentOf(
  connector: ConnectorCatalogEntry,
  state: ConnectorConnectionState | undefined,
  installation: PublicInstallation | undefined,
): RuntimeComponent {
  const { id, run, distribution } = connector;
  const { level, backend, reason, scope } = recordOf(state?.confinement) as Partial<ConfinementEnforcement>;
  // Stays null when the state reports no confinement, which findingsOf words differently from a
  // reported level of unavailable.
  const enforcement = state?.confinement
    ? { level: level ?? "unavailable", backend: backend ?? "none", reason: reason ?? "", scope: scope ?? {} }
    : null;
  // Only the level partial counts as confined. The user's override is then dropped from the
  // component, since the connector runs confined and doesn't need it.
  const isConfined = enforcement?.level === "partial";
  // Network access counts as allowed unless it is declared false, and an enforcement that isn't
  // declared counts as best-effort.
  const { filesystem, network, enforcement: asked } = run?.confinement ?? {};
  return {
    id,
    title: trimmed(connector.title) || id,
    version: trimmed(connector.version) || null,
    trust: trimmed(connector.trust) || null,
    tierFloor: trimmed(connector.tierFloor) || null,
    origin: trimmed(distribution?.keyId) ? "installed" : "built-in",
    transport: run?.transport === "streamable-http" ? "streamable-http" : "stdio",
    status: state?.status ?? "not-connected",
    operations: [...(state?.toolNames ?? [])].sort(),
    launch: launchOf(run),
    confinement: {
      declared: filesystem
        ? {
            readOnlyRoots: [...(filesystem.readOnlyRoots ?? [])],
            writableRoots: [...(filesystem.writableRoots ?? [])],
            network: network !== false,
            enforcement: asked ?? "best-effort",
          }
        : null,
      enforcement,
      override: (!isConfined && installation?.confinementOverride) || null,
    },
    provenance: provenanceOf(trimmed(distribution?.keyId), installation),
  };
}

/**
 * Tells how a connector is started without giving away what its address or arguments may hold.
 * Null when there is neither a remote transport nor a command.
 */
function launchOf(run: ConnectorCatalogEntry["run"]): RuntimeComponent["launch"] {
  const { transport, url = "", command, args = [], cwd } = run ?? {};
  if (transport === "streamable-http") {
    // Parsing a malformed address would throw and take the whole composition with it.
    if (!URL.canParse(url)) return { endpoint: "unknown" };
    const { protocol, host } = new URL(url);
    return { endpoint: `${protocol}//${host}` };
  }
  // Only the number of arguments is told, not the arguments.
  return command ? { command, argCount: args.length, cwd: trimmed(cwd) || null } : null;
}

/**
 * No key means built-in, and a key without an installation means unknown. Otherwise the record
 * tells the origin, with empty fields as null.
 */
function provenanceOf(keyId: string, installation: PublicInstallation | undefined): RuntimeProvenance {
  if (!keyId) return { kind: "built-in", source: "Mivo dependency catalog" };
  if (!installation) return { kind: "unknown", keyId };
  const { source, version, digest, installedAt, publisher, signer } = installation;
  // Publisher and signature count as verified only where the record says exactly true; anything
  // absent or different is false.
  return {
    kind: "installed",
    keyId,
    sourceId: source.id || null,
    sourceLabel: source.label || null,
    sourceType: source.type || null,
    sourceUrl: trimmed(recordOf(source).url) || null,
    version: version || null,
    digest: digest || null,
    installedAt: installedAt || null,
    publisherVerified: recordOf(publisher).verified === true,
    signatureVerified: recordOf(signer).verified === true,
  };
}

/**
 * Works on the finished component, so the findings match what is shown. One connector can have
 * several, those on confinement first.
 */
function findingsOf(
  { id, confinement: { declared, enforcement, override }, provenance }: RuntimeComponent,
  { run }: ConnectorCatalogEntry,
  platformSummary: string,
): RuntimeFinding[] {
  const findings: RuntimeFinding[] = [];
  const add = (code: RuntimeFinding["code"], detail: string) =>
    findings.push({ code, connectorId: id, detail });
  // Nothing to report when no filesystem confinement was declared, when it is in force, or when
  // the user's override stands; the last gets its own finding below.
  if (declared && enforcement?.level !== "partial" && !override) {
    // Null without a reported enforcement: there is nothing to judge yet, and the connector falls
    // under not enforced.
    const decision =
      enforcement &&
      checkLaunchConfinement({
        policy: run?.confinement ?? {},
        enforcement: enforcement as ConfinementEnforcement,
      });
    // Unavailable means that the declared policy forbids the launch. If the policy permits it all
    // the same, the milder finding applies, with the backend's reason or else the platform's
    // summary.
    if (decision && !decision.allowed) add("confinement-required-unavailable", launchBlockedText(decision));
    else {
      const notYet = "the connector has not been launched, so nothing has been enforced yet";
      add("confinement-not-enforced", enforcement ? enforcement.reason || platformSummary : notYet);
    }
  }
  // Present only while the connector isn't confined, as componentOf drops it otherwise.
  if (override) {
    const { grantedBy, grantedAt } = override;
    const reported = enforcement?.reason || platformSummary;
    add(
      "confinement-override",
      `required confinement was overridden by ${grantedBy} at ${grantedAt}; the backend reports ${reported}`,
    );
  }
  // The connector carries a key, but no installation has it, so there is no record to take source
  // or version from.
  if (provenance.kind === "unknown") {
    const missing = `no installation lock matches ${provenance.keyId}`;
    add("provenance-missing", `${missing}, so this component's source and version are unverifiable`);
  }
  // Built-in connectors skip this part: they have no publisher or signature to tell about.
  if (provenance.kind === "installed") {
    const { sourceLabel, sourceId, publisherVerified, signatureVerified } = provenance;
    // Prefers the label that users know the catalog by, then its id.
    const source = sourceLabel ?? sourceId ?? "the catalog source";
    if (!publisherVerified) {
      add("publisher-unverified", `${source} carries no verified publisher for this release`);
    }
    if (!signatureVerified) {
      const detail = "the installation lock records that no signature was verified for this artifact";
      add("signature-unverified", detail);
    }
  }
  return findings;
}
