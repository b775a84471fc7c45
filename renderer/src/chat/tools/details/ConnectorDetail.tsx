/** All about one connector: how it stands, its sign-in and its values, and where it is from. */
import type { ConnectorListEntry } from "../../../../../common/connectors/connectorListEntry.ts";
import { joinLabel, neutraliseLabel, provenanceNote, quoteLabel } from "../../../../../common/text/labels.ts";
import { Button, CopyButton, IconButton } from "../../../../shared/controls/controls.tsx";
import { ArrowLeft, MessageCircleQuestion, ShieldCheck } from "../../../../shared/controls/icons.ts";
import { ScrollBox } from "../../../../shared/controls/ScrollBox.tsx";
import { CodeText } from "../../../../shared/text/CodeText.tsx";
import cards from "../cards/Cards.module.css";
import { ConnectorAuthButton, ConnectorStatus } from "../cards/ConnectorCard.tsx";
import { Badge, ConnectorIcon, LabeledValue, OutsideLink, Warning } from "../cards/pieces.tsx";
import { connectorStatusLine, isUsedWithoutConnection } from "../model/connectorStatus.ts";
import { ConnectorClientBox, ConnectorConfigForm } from "./ConnectorForms.tsx";
import { ConnectorRuntime, type ConnectorRuntimeProps } from "./ConnectorRuntime.tsx";
import styles from "./Details.module.css";

/**
 * The connector itself, `overrideBusy` and `onOverride` come from the runtime's props. `busy` is
 * separate from `overrideBusy`: it holds back the sign-in and the values, the other only the
 * confinement buttons.
 */
export interface ConnectorDetailProps extends ConnectorRuntimeProps {
  busy: boolean;
  onBack(): void;
  onSignIn(connector: ConnectorListEntry): void;
  /** Has the agent look into its failure. */
  onAsk(id: string): void;
  /**
   * The secret may be empty, since the form asks only for an ID before it lets the user save.
   */
  onSetClient(id: string, clientId: string, clientSecret: string): void;
  /**
   * Gets the whole set of values, not just those that changed.
   */
  onSetConfig(id: string, values: Record<string, string>): void;
}

/**
 * Holds no state of its own: it takes the entry apart and lets each box decide whether it has
 * anything to show. The account, client, values and runtime parts return nothing for a connector
 * that lacks what they are about, so they are placed here without conditions.
 */
export function ConnectorDetail(props: ConnectorDetailProps) {
  const { connector, busy, onBack, onSignIn, onAsk, onSetClient, onSetConfig } = props;
  const { overrideBusy, onOverride } = props;
  const { icon, kind, unlocks, summary, effectiveTrust, available, availabilityReason } = connector;
  // The defaults let an entry that leaves these out render without further checks. They stand in
  // for undefined only, not for null.
  const { auth, routable, connection, provenance = {}, prerequisites = [], install = {} } = connector;
  const { author, license, registries = [], url } = provenance;
  // A connector that can't be routed is not shown as failing even if its connection reports an
  // error. TypeScript also narrows `connection` through this constant, which is why the failure
  // section below reads its fields without a check.
  const isFailing = routable && connection?.status === "error";
  /** Why it can't be used, where neither its status nor its failure says so. */
  const notTold =
    !available &&
    !isFailing &&
    connectorStatusLine(connector).text !== availabilityReason &&
    availabilityReason;
  // `notTold` is either the reason itself or something that renders nothing. If the status line
  // already reads the same as `availabilityReason`, the comparison gives false and the warning is
  // left out; a null reason leaves it out too. A failing connector shows its error instead.
  return (
    <article className={styles.detail}>
      <Button onClick={onBack}>
        <ArrowLeft size={15} /> Connectors
      </Button>
      <header className={styles.head}>
        <ConnectorIcon icon={icon} size={32} />
        <div>
          <h2>{neutraliseLabel(connector.title)}</h2>
          <p className={styles.muted}>{neutraliseLabel(unlocks)}</p>
          <div className={cards.badges}>
            <Badge title="Connector type">{kind.toUpperCase()}</Badge>
            <Badge tone="accent" title="The lower of the recommender's trust and the source's">
              <ShieldCheck size={12} aria-hidden /> {effectiveTrust}
            </Badge>
          </div>
        </div>
      </header>
      {/* The account says it below. */}
      {(!auth || connection) && <ConnectorStatus connector={connector} />}
      <p>
        <CodeText>{neutraliseLabel(summary)}</CodeText>
      </p>
      <AccountBox connector={connector} busy={busy} onSignIn={onSignIn} />
      <ConnectorClientBox connector={connector} onSave={onSetClient} />
      <ConnectorConfigForm connector={connector} busy={busy} onSave={onSetConfig} />
      {notTold && <Warning>{notTold}</Warning>}
      {!routable && !isUsedWithoutConnection(connector) && (
        <p className={styles.muted}>Mivo can't call this yet — installing readies it for a future release.</p>
      )}
      {isFailing && (
        <section>
          <div className={styles.failure}>
            <Warning>{connection.error || "Connection failed"}</Warning>
            <IconButton label="Ask Morvane about this" onClick={() => onAsk(connector.id)}>
              <MessageCircleQuestion size={16} />
            </IconButton>
          </div>
          {connection.errorDetail && (
            <ScrollBox as="pre" label="What it logged last" className={styles.log}>
              {connection.errorDetail}
            </ScrollBox>
          )}
        </section>
      )}
      <dl className={styles.facts}>
        <ConnectorRuntime connector={connector} overrideBusy={overrideBusy} onOverride={onOverride} />
        <LabeledValue label="Provenance">
          {joinLabel([
            ...(author ? [{ mivo: `by ${quoteLabel(author)}` }] : []),
            { theirs: license },
            ...registries.map((registry) => ({ theirs: registry })),
          ])}{" "}
          {url && <OutsideLink url={url}>source</OutsideLink>}
        </LabeledValue>
        {prerequisites.length > 0 && (
          <LabeledValue label="Requires">
            {prerequisites.map((need) => quoteLabel(need)).join(", ")}
          </LabeledValue>
        )}
        {install.command && (
          <LabeledValue label="Install">
            <span className={styles.command}>
              <code>{install.command}</code>
              <CopyButton text={install.command} />
            </span>
          </LabeledValue>
        )}
      </dl>
      {install.note && (
        <p className={styles.muted}>
          <CodeText>{install.note}</CodeText>
        </p>
      )}
    </article>
  );
}

/**
 * Shows where the sign-in stands, for connectors that have one. The section is a polite live
 * region, so a screen reader reads out a new headline once the browser sign-in ends, without the
 * focus having to move.
 */
function AccountBox({
  connector,
  busy,
  onSignIn,
}: Pick<ConnectorDetailProps, "connector" | "busy" | "onSignIn">) {
  const { auth } = connector;
  if (!auth) return null;
  // The tone is undefined for the neutral headlines, and React then leaves `data-tone` off the
  // element.
  const [headline, tone] = accountHeadline(auth, busy);
  return (
    <section className={styles.box} aria-label="Account" aria-live="polite">
      <div className={styles.account}>
        <div>
          <b data-tone={tone}>{headline}</b>
          <p className={styles.muted}>{oauthNote(auth)}</p>
        </div>
        <ConnectorAuthButton connector={connector} busy={busy} onSignIn={onSignIn} />
      </div>
    </section>
  );
}

/**
 * `auth` is optional on an entry; the helpers below are called only after AccountBox has ruled out
 * its absence.
 */
type Auth = NonNullable<ConnectorListEntry["auth"]>;

/**
 * The order of the checks decides. A connected account stays "connected" even while `busy` is set,
 * whereas an earlier error gives way to the waiting text: status "error" with `busy` true reads
 * "Waiting for browser sign-in…", and "Sign-in needs attention" only once `busy` is false again.
 */
function accountHeadline({ status }: Auth, busy: boolean): [headline: string, tone?: "ok" | "warn"] {
  if (status === "connected") return ["Account connected", "ok"];
  if (status === "connecting" || busy) return ["Waiting for browser sign-in…"];
  return status === "error" ? ["Sign-in needs attention", "warn"] : ["No account connected"];
}

/**
 * Picks one note, the most basic obstacle first: without secure storage nothing else is worth
 * telling. Then comes a blocked redirect, then the plain note on storage, and last the failure.
 */
function oauthNote({ status, secureStorage, redirectBlocked, error }: Auth): string {
  if (!secureStorage) return "Secure credential storage is unavailable on this device.";
  // A blocked redirect matters only for signing in, so an account that is already connected
  // doesn't mention it.
  if (redirectBlocked && status !== "connected") return redirectBlocked;
  // Compared with null and not by truthiness, so an error with an empty text still counts as a
  // failure.
  if (error === null) return "OAuth tokens stay encrypted in this device's credential store.";
  // The error's text comes from the provider, so it is passed with its author named rather than
  // merged into the program's own sentence.
  return provenanceNote("Sign-in failed — try Connect again.", { author: "the provider", text: error });
}
