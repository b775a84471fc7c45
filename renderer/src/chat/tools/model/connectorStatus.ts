/*
 * Reduces the state of a connector to one text with a tone. The checks run in a fixed order and
 * the first hit returns, so their order is the logic: what can't run here comes first, then
 * failures, steps under way, connections, and last what is still to be done.
 */
import type { ConnectorListEntry } from "../../../../../common/connectors/connectorListEntry.ts";

export interface StatusLine {
  text: string;
  tone: "ok" | "warn" | "muted";
}

/** Its tools are there without a server that would have to be connected. */
export const isUsedWithoutConnection = ({ bundled }: Pick<ConnectorListEntry, "bundled">) => bundled === true;

/** How a connector is doing, in one line. The first that applies is told. */
export function connectorStatusLine(
  connector: Pick<
    ConnectorListEntry,
    "runnableHere" | "available" | "availabilityReason" | "routable" | "bundled" | "auth" | "connection"
  >,
): StatusLine {
  const { runnableHere, available, availabilityReason, routable, auth, connection } = connector;
  const warn = (text: string): StatusLine => ({ text, tone: "warn" });
  const muted = (text: string): StatusLine => ({ text, tone: "muted" });
  const ok = (text: string): StatusLine => ({ text, tone: "ok" });
  if (!runnableHere) return muted(availabilityReason ?? "Not available on this device");
  if (connection?.status === "error") {
    // `||` also passes over empty texts. The recovery text goes before the raw error.
    return warn(connection.recovery?.text || connection.error || "Connection failed");
  }
  // A recovery can come with another status, so this has to stand before "Connecting…", which
  // would hide it.
  if (connection?.recovery) return warn(connection.recovery.text);
  // Without it every sign-in fails, and this is why.
  if (auth && !auth.secureStorage) return warn("Secure credential storage unavailable");
  if (auth?.status === "error") return warn("Sign-in needs attention");
  if (auth?.status === "connecting") return muted("Waiting for browser sign-in…");
  if (connection?.status === "connecting") return muted("Connecting…");
  if (connection?.status === "connected") {
    return ok(`Connected · ${connection.toolCount} ${connection.toolCount === 1 ? "tool" : "tools"}`);
  }
  if (auth?.status === "connected") return ok("Account connected");
  // Whatever sign-in state is left ends here, so the lines below are for connectors without
  // `auth`.
  if (auth) return muted("Connect an account to use it");
  if (available && isUsedWithoutConnection(connector)) return muted("No connection needed");
  if (available) {
    return muted(routable ? "Installed — refresh to connect" : "Installed — Mivo can't call this yet");
  }
  return muted(availabilityReason ?? "Not installed yet");
}
