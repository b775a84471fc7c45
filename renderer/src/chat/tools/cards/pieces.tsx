/** The small pieces of which the cards and pages of tools and connectors are made. */
import type { ReactNode } from "react";
import type { ToolTier } from "../../../../../common/tools/toolAssessment.ts";
import { LinkButton } from "../../../../shared/controls/controls.tsx";
import {
  ChartLine,
  Cloud,
  ExternalLink,
  FileSpreadsheet,
  Monitor,
  SquareKanban,
  Table2,
  TriangleAlert,
} from "../../../../shared/controls/icons.ts";
import { usePageApi } from "../../../../shared/state/pageApi.ts";
import styles from "./Cards.module.css";

/**
 * Written to the data-tone attribute, so a new tone also needs a matching rule in the stylesheet.
 */
type Tone = "danger" | "warn" | "accent" | "muted";

export function Badge({
  tone = "muted",
  title,
  children,
}: {
  tone?: Tone;
  title?: string;
  children: ReactNode;
}) {
  return (
    <span className={styles.badge} data-tone={tone} title={title}>
      {children}
    </span>
  );
}

/**
 * The satisfies clause makes the type checker reject the table when a tier has no entry, and "as
 * const" keeps each tone a literal, so that it fits the Tone type when spread into a Badge.
 */
const tierBadges = {
  danger: { tone: "danger", text: "danger", title: undefined },
  safe: { tone: "accent", text: "safe", title: undefined },
  prompt: { tone: "muted", text: "asks first", title: "Always asks before running" },
} as const satisfies Record<ToolTier, object>;

export function TierBadge({ tier, dynamic }: { tier: ToolTier; dynamic: boolean }) {
  // Tested before the tier, because a dynamic tool has no single risk: its fixed tier is not shown
  // at all, even when it is danger.
  if (dynamic) {
    return (
      <Badge tone="warn" title="Risk is judged for each command">
        risk varies
      </Badge>
    );
  }
  // Text is split off as the badge's content; what remains, tone and title, are exactly the props
  // that Badge takes.
  const { text, ...look } = tierBadges[tier];
  return <Badge {...look}>{text}</Badge>;
}

/** One line that must not be missed. */
export function Warning({ children }: { children: ReactNode }) {
  return (
    <p className={styles.warning}>
      <TriangleAlert size={14} aria-hidden />
      <span>{children}</span>
    </p>
  );
}

export function ToolWarnings({ warnings }: { warnings: readonly string[] }) {
  // All warnings are joined into one paragraph with one icon. An empty list gives false, which
  // React renders as nothing.
  return warnings.length > 0 && <Warning>{warnings.join(" ")}</Warning>;
}

export function SectionHeading({
  title,
  sub,
  children,
}: {
  /** Left out where the page is called the same. */
  title?: string;
  sub?: string;
  children?: ReactNode;
}) {
  return (
    <header className={styles.heading}>
      <div>
        {title && <h2>{title}</h2>}
        {sub && <p>{sub}</p>}
      </div>
      {children}
    </header>
  );
}

export function LabeledValue({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div className={styles.labeled}>
      <dt>{label}</dt>
      <dd>{children}</dd>
    </div>
  );
}

const connectorIconKinds: Readonly<Record<string, typeof Cloud>> = {
  spreadsheet: FileSpreadsheet,
  table: Table2,
  desktop: Monitor,
  cloud: Cloud,
  metrics: ChartLine,
  board: SquareKanban,
};

export function ConnectorIcon({ icon = "", size = 18 }: { icon?: string; size?: number }) {
  // The kind comes in as a free string, so the own-property test matters: a plain lookup of
  // "constructor" would find an inherited function and try to render it. A kind without an entry
  // draws no icon.
  const Icon = Object.hasOwn(connectorIconKinds, icon) ? connectorIconKinds[icon] : undefined;
  return Icon ? <Icon size={size} aria-hidden className={styles.picture} /> : null;
}

/** Opens a page in the user's browser. */
export function OutsideLink({ url, children }: { url: string; children: ReactNode }) {
  const api = usePageApi();
  // The address is put in the tooltip, so the user can see where the link leads before clicking. A
  // failed opening is swallowed here: nothing is shown, and the catch keeps it from becoming an
  // unhandled rejection.
  return (
    <LinkButton title={url} onClick={() => void api.openExternal(url).catch(() => {})}>
      {children} <ExternalLink size={12} aria-hidden />
    </LinkButton>
  );
}
