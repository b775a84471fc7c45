import type {
  ConnectorConnectionState,
  ConnectorReadiness,
} from "../../../common/connectors/connectorState.ts";

/** How ready a connector is, from what is known of this machine and of its last launch. */
export function connectorReadiness({
  available,
  availabilityReason,
  attempt,
}: {
  available: boolean;
  availabilityReason: string | null;
  attempt: Pick<ConnectorConnectionState, "status" | "error"> | null;
}): ConnectorReadiness {
  if (!available) return { readiness: "unavailable", available, availabilityReason };
  if (attempt?.status === "error") {
    const error = attempt.error?.trim();
    const reason = `installed, but the last launch failed${error ? `: ${error}` : ""}`;
    return { readiness: "failed", available: false, availabilityReason: reason };
  }
  const readiness = attempt?.status === "connected" ? "running" : "untried";
  return { readiness, available: true, availabilityReason: null };
}
