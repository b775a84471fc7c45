/** What each connector is made of, how far it is confined, and where it came from. */
import type { ConfinementEnforcement, ConfinementSummary } from "../tools/confinement.ts";
import type { ConfinementOverride } from "./connectorState.ts";

export interface RuntimeComposition {
  platform: { name: string; confinement: ConfinementSummary };
  components: RuntimeComponent[];
  findings: RuntimeFinding[];
}

export interface RuntimeComponent {
  id: string;
  title: string;
  version: string | null;
  trust: string | null;
  tierFloor: string | null;
  origin: "installed" | "built-in";
  transport: "stdio" | "streamable-http";
  status: string;
  /** The tools that it reported, in order. */
  operations: string[];
  launch: { endpoint: string } | { command: string; argCount: number; cwd: string | null } | null;
  confinement: {
    declared: {
      readOnlyRoots: string[];
      writableRoots: string[];
      network: boolean;
      enforcement: "required" | "best-effort";
    } | null;
    enforcement: {
      level: string;
      backend: string;
      reason: string;
      scope: ConfinementEnforcement["scope"] | Record<string, never>;
    } | null;
    override: ConfinementOverride | null;
  };
  provenance: RuntimeProvenance;
}

export type RuntimeProvenance =
  | { kind: "built-in"; source: string }
  | {
      kind: "installed";
      keyId: string;
      sourceId: string | null;
      sourceLabel: string | null;
      sourceType: string | null;
      sourceUrl: string | null;
      version: string | null;
      digest: string | null;
      installedAt: string | null;
      publisherVerified: boolean;
      signatureVerified: boolean;
    }
  /** Nothing is known of the installation that it names. */
  | { kind: "unknown"; keyId: string };

export interface RuntimeFinding {
  code:
    | "confinement-not-enforced"
    | "confinement-required-unavailable"
    | "confinement-override"
    | "provenance-missing"
    | "publisher-unverified"
    | "signature-unverified"
    | "installed-not-composed";
  /** Null for an installation without a connector. */
  connectorId: string | null;
  detail: string;
}
