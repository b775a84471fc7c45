/** All about one tool. */
import { useSyncExternalStore } from "react";
import type { ConnectorListEntry } from "../../../../../common/connectors/connectorListEntry.ts";
import { joinLabel, type LabelPart, quoteLabel } from "../../../../../common/text/labels.ts";
import { Button } from "../../../../shared/controls/controls.tsx";
import { ArrowLeft } from "../../../../shared/controls/icons.ts";
import { CodeText } from "../../../../shared/text/CodeText.tsx";
import { nowTicker, relativeTime } from "../../../../shared/text/relativeTime.ts";
import { toolBlurb, toolTitle } from "../../../../shared/text/toolTitle.ts";
import { LabeledValue, OutsideLink, SectionHeading, ToolWarnings, Warning } from "../cards/pieces.tsx";
import { EnableSwitch, RunToolButton, ToolBadges } from "../cards/ToolCards.tsx";
import { type InstalledToolRow, relatedToolGroups, toolOrigin } from "../model/installedTools.ts";
import { countText, percentText } from "../model/toolWords.ts";
import styles from "./Details.module.css";
import { ToolShortcutField } from "./ToolShortcutField.tsx";

/**
 * `installed` and `connectors` are used for the origin block and the related groups alone. `onRun`
 * gets the whole row, while `onOpen` and `onSwitch` get just a name.
 */
export interface ToolDetailProps {
  tool: InstalledToolRow;
  installed: readonly InstalledToolRow[];
  connectors: readonly ConnectorListEntry[];
  busy: boolean;
  onBack(): void;
  onOpen(name: string): void;
  onRun(tool: InstalledToolRow): void;
  onSwitch(name: string, enabled: boolean): void;
}

/**
 * The `key` on the shortcut field makes React mount a new one when the name changes, so nothing it
 * holds for one tool carries over to the next if the page itself stays mounted.
 */
export function ToolDetail(props: ToolDetailProps) {
  const { tool, installed, connectors, busy, onBack, onOpen, onRun, onSwitch } = props;
  const { name, description, enabled, removable, available, unavailableReason, community } = tool;
  // Reading the clock as an external store renders the page again when the value changes, which
  // keeps "Last used" current. `now` has to return the same number between two ticks, or React
  // would see a new snapshot at every check and render without end. Both functions are passed
  // without their object, so they can't rely on `this`.
  const now = useSyncExternalStore(nowTicker.subscribe, nowTicker.now);
  // An empty blurb leaves out its paragraph. The section goes only when the description is empty
  // too.
  const blurb = toolBlurb(name);
  return (
    <article className={styles.detail}>
      <Button onClick={onBack}>
        <ArrowLeft size={15} /> All tools
      </Button>
      <header className={styles.head}>
        <div>
          <h2>{toolTitle(name)}</h2>
          <code>{name}</code>
        </div>
        <RunToolButton tool={tool} onRun={onRun} />
        {removable && (
          <EnableSwitch name={name} enabled={enabled} busy={busy} onChange={(on) => onSwitch(name, on)} />
        )}
      </header>
      <ToolBadges tool={tool} isWhole />
      {(blurb || description) && (
        <section>
          <SectionHeading title="What it does" />
          {blurb && <p>{blurb}</p>}
          {description && (
            <p className={styles.own}>
              <CodeText>{description}</CodeText>
            </p>
          )}
        </section>
      )}
      <section>
        <SectionHeading title="Shortcut" />
        <ToolShortcutField key={name} tool={name} />
      </section>
      <section>
        <SectionHeading title="Origin" />
        <ToolOriginBlock tool={tool} connectors={connectors} />
      </section>
      <section>
        <SectionHeading title="Standing permissions" />
        <dl className={styles.facts}>
          <LabeledValue label="Approval">{approvalText(tool)}</LabeledValue>
          <LabeledValue label="Changes">{changesText(tool)}</LabeledValue>
          <LabeledValue label="Network">
            {usesNetwork(tool) ? "Uses the internet." : "Stays on this device."}
          </LabeledValue>
          <LabeledValue label="Needs">{needsText(tool)}</LabeledValue>
        </dl>
        {!available && unavailableReason && <Warning>{unavailableReason}</Warning>}
        <ToolWarnings warnings={tool.permissionWarnings} />
      </section>
      <section>
        <SectionHeading title="Usage" />
        <dl className={styles.facts} data-small>
          {usageFacts(tool, now).map(([label, value]) => (
            <LabeledValue key={label} label={label}>
              {value}
            </LabeledValue>
          ))}
        </dl>
        {community && (
          <p className={styles.muted}>
            Across all Mivo users: {percentText(community.acceptRate)} accepted over{" "}
            {countText(community.decisions)} decisions.
          </p>
        )}
      </section>
      {relatedToolGroups(tool, installed, connectors).map(({ id, title, tools }) => (
        <section key={id}>
          <SectionHeading title={title} />
          <div className={styles.related}>
            {tools.map((other) => (
              <Button key={other.name} onClick={() => onOpen(other.name)}>
                {toolTitle(other.name)}
              </Button>
            ))}
          </div>
        </section>
      ))}
    </article>
  );
}

/**
 * The keys are the kinds of `ToolOrigin` other than "connector". A kind added there needs a
 * sentence here, since the lookup in `ToolOriginBlock` goes by kind.
 */
const plainOrigins = {
  trial: "Installed for this session only by a Try-now trial. It goes away when you move on.",
  user: "A tool you added yourself. Mivo runs its command under the same approval rules as a built-in.",
  builtin: "Built into Mivo.",
};

/**
 * A tool can name a connector that the list doesn't hold. Then `connector` is undefined, the
 * quoted id takes the place of the title, and summary, author, trust and link are left out.
 */
function ToolOriginBlock({ tool, connectors }: Pick<ToolDetailProps, "tool" | "connectors">) {
  const origin = toolOrigin(tool, connectors);
  // Returning here also narrows the union, so that `connector` and `connectorId` can be read
  // below.
  if (origin.kind !== "connector") return <p>{plainOrigins[origin.kind]}</p>;
  const { connector, connectorId } = origin;
  // The empty object covers both an unlisted connector and one without provenance: all three
  // values are undefined then. The license goes to `joinLabel` even so, whereas author and trust
  // are added only when there is something to tell. Outside text within a `mivo` part is quoted
  // first; a bare value goes in as `theirs`.
  const { author, license, url } = connector?.provenance ?? {};
  return (
    <>
      <dl className={styles.facts}>
        <LabeledValue label="Contributed by">{quoteLabel(connector?.title ?? connectorId)}</LabeledValue>
      </dl>
      {connector?.summary && <p>{connector.summary}</p>}
      <p className={styles.muted}>
        {joinLabel([
          ...(author ? [{ mivo: `by ${quoteLabel(author)}` }] : []),
          { theirs: license },
          ...(connector ? [{ mivo: `trust ${quoteLabel(connector.effectiveTrust)}` }] : []),
        ])}{" "}
        {url && <OutsideLink url={url}>source</OutsideLink>}
      </p>
    </>
  );
}

/**
 * `dynamic` is asked first because it outranks the tier: a dynamic tool of tier "safe" reads
 * "Judged for each call", not "Runs without asking."
 */
function approvalText({ dynamic, tier }: InstalledToolRow): string {
  if (dynamic) return "Judged for each call; Mivo asks whenever the call is not clearly safe.";
  if (tier === "safe") return "Runs without asking.";
  // A tier that is neither "safe" nor "danger", such as "prompt", gets the plain sentence, so an
  // unknown one reads as asking.
  return tier === "danger" ? "Always asks, and is flagged as risky." : "Always asks before it runs.";
}

/**
 * One of the three is enough. A tool with the effect "remote" uses the internet here even if
 * `requires.network` is false.
 */
function usesNetwork({ requires, effects }: InstalledToolRow): boolean {
  return requires.network || effects.includes("network") || effects.includes("remote");
}

/**
 * `readOnly` is the wider verdict that `buildInstalledToolRows` stored, so a safe tool that isn't
 * dynamic lands in the first case whatever its effects list says.
 */
function changesText({ readOnly, effect, effects }: InstalledToolRow): string {
  if (readOnly || effect === "read") return "Reads only — never changes anything.";
  // An empty list doesn't count as harmless: the tool isn't known to only read, so the vague
  // sentence is the careful one. Two effects "a" and "b" read "Can change: a, b."
  return effects.length > 0 ? `Can change: ${effects.join(", ")}.` : "May make changes on this device.";
}

/**
 * Programs and capabilities become one need each, but all platforms share a single one, because
 * "only" holds for the list as a whole. Two programs and two platforms thus make three needs.
 */
function needsText({ requires: { bins, capabilities, platforms } }: InstalledToolRow): string {
  // The words within a need are joined by spaces, the needs themselves by commas further down.
  const item = (...parts: LabelPart[]) => joinLabel(parts, " ");
  const needs = [
    ...bins.map((program) => item({ theirs: program }, { mivo: "on your PATH" })),
    ...capabilities.map((name) => item({ mivo: "the" }, { theirs: name }, { mivo: "capability" })),
    ...(platforms.length > 0 ? [item({ theirs: platforms.join(", ") }, { mivo: "only" })] : []),
  ];
  // Without needs the joined text is empty, and `||` puts the sentence in its place.
  return needs.join(", ") || "Nothing extra.";
}

/**
 * The page uses the label of each pair as its React key, so no two labels may be equal.
 */
function usageFacts(tool: InstalledToolRow, now: number): [label: string, value: string][] {
  const { invocations, runs, redundantRuns, creditedRuns, successRate, lastUsed, suggestions } = tool;
  // Added to the "Calls" value alone: 12 runs of which 3 were redundant read "12 · 3 wasted". With
  // no runs the dash stands by itself.
  const wasted = redundantRuns > 0 ? ` · ${countText(redundantRuns)} wasted` : "";
  // A dash means that there is nothing to measure, which differs from zero: 5 runs with none
  // credited show "0" useful calls. Tasks and completion go by `invocations`, the two lines on
  // calls by `runs`. `suggestions` is null rather than 0 when nothing was proposed, hence "Never".
  return [
    ["Tasks", invocations > 0 ? countText(invocations) : "Not used yet"],
    ["Calls", runs > 0 ? countText(runs) + wasted : "—"],
    ["Useful calls", runs > 0 ? countText(creditedRuns) : "—"],
    ["Completed", invocations > 0 ? percentText(successRate) : "—"],
    ["Last used", lastUsed ? relativeTime(lastUsed, now) : "—"],
    ["Suggested by Mivo", suggestions === null ? "Never" : countText(suggestions)],
  ];
}
