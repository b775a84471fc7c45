/*
 * Renders one connector as a list item with its title, trust badge, status line and, where the
 * connector has auth, a button to connect or disconnect. The card itself holds no state: clicks go
 * out through the callbacks, and the look follows from the connector entry and the busy flag
 * passed in. The status line and the auth button are exported too, so each guards or derives what
 * it needs from the connector by itself. Whether the button can be pressed is settled by one
 * function that returns a reason or null.
 */
import type { ConnectorListEntry } from "../../../../../common/connectors/connectorListEntry.ts";
import { neutraliseLabel } from "../../../../../common/text/labels.ts";
import { Button } from "../../../../shared/controls/controls.tsx";
import { ExternalLink, LoaderCircle, ShieldCheck, Unplug } from "../../../../shared/controls/icons.ts";
import { connectorStatusLine } from "../model/connectorStatus.ts";
import styles from "./Cards.module.css";
import { Badge, ConnectorIcon } from "./pieces.tsx";

export interface ConnectorCardProps {
  connector: ConnectorListEntry;
  busy: boolean;
  onOpen(id: string): void;
  /**
   * Called for connecting and for disconnecting alike, so the handler has to tell the two apart
   * from the connector's auth status.
   */
  onSignIn(connector: ConnectorListEntry): void;
}

export function ConnectorCard({ connector, busy, onOpen, onSignIn }: ConnectorCardProps) {
  const { id, icon, unlocks, available, effectiveTrust } = connector;
  const title = neutraliseLabel(connector.title);
  return (
    <li>
      <article className={styles.card} data-opens data-dimmed={!available}>
        <div className={styles.cardHead}>
          <ConnectorIcon icon={icon} />
          <button
            type="button"
            className={styles.title}
            title={title}
            aria-label={`Open ${title} details`}
            onClick={() => onOpen(id)}
          >
            {title}
          </button>
        </div>
        <div className={styles.badges}>
          <Badge tone="accent" title={`Trust: ${effectiveTrust} (the lower of recommender and source)`}>
            <ShieldCheck size={12} aria-hidden /> {effectiveTrust}
          </Badge>
        </div>
        <p className={styles.description}>{neutraliseLabel(unlocks)}</p>
        <ConnectorStatus connector={connector} />
        {connector.auth && (
          <div className={styles.actions}>
            <ConnectorAuthButton connector={connector} busy={busy} onSignIn={onSignIn} />
          </div>
        )}
      </article>
    </li>
  );
}

export function ConnectorStatus({ connector }: { connector: ConnectorListEntry }) {
  const { text, tone } = connectorStatusLine(connector);
  return (
    <p role="status" className={styles.status} data-tone={tone}>
      {text}
    </p>
  );
}

export function ConnectorAuthButton({
  connector,
  busy,
  onSignIn,
}: Pick<ConnectorCardProps, "connector" | "busy" | "onSignIn">) {
  const { auth } = connector;
  // The card already checks auth before it draws the actions block, but this button is exported
  // and can be placed where no such check was made.
  if (!auth) return null;
  const isConnected = auth.status === "connected";
  const obstacle = signInObstacle(auth);
  // Busy comes first in both look and wording: a connected entry that is busy shows the spinner,
  // not Disconnect. The obstacle doubles as the tooltip, so a disabled button says why.
  return (
    <Button
      kind={isConnected || busy ? "plain" : "primary"}
      disabled={busy || obstacle !== null}
      title={obstacle ?? undefined}
      onClick={() => onSignIn(connector)}
    >
      {busy ? (
        <>
          <LoaderCircle size={14} className={styles.turning} /> Connecting
        </>
      ) : isConnected ? (
        <>
          <Unplug size={14} /> Disconnect
        </>
      ) : (
        <>
          <ExternalLink size={14} /> Connect
        </>
      )}
    </Button>
  );
}

/** Why the user can't sign in or out now. */
function signInObstacle({
  status,
  secureStorage,
  clientRegistration,
  hasClient,
  redirectBlocked,
}: NonNullable<ConnectorListEntry["auth"]>): string | null {
  // This check stands before the connected one, so missing secure storage blocks disconnecting as
  // well as connecting.
  if (!secureStorage) return "Secure credential storage is unavailable on this device.";
  // The checks below concern a new sign-in only. Returning here keeps Disconnect usable even when
  // the redirect is blocked or the client credentials are gone.
  if (status === "connected") return null;
  if (redirectBlocked) return redirectBlocked;
  return clientRegistration === "manual" && !hasClient ? "Add this connector's app credentials first." : null;
}
