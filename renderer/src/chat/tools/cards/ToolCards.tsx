/** One card for each tool: those that the agent has, and those that can be added. */
import { fencedText } from "../../../../../common/text/fences.ts";
import { Button, IconButton } from "../../../../shared/controls/controls.tsx";
import { CircleCheck, Download, Play, Trash2 } from "../../../../shared/controls/icons.ts";
import { toolBlurb, toolTitle } from "../../../../shared/text/toolTitle.ts";
import type { AddToolRow } from "../model/addTools.ts";
import type { InstalledToolRow } from "../model/installedTools.ts";
import { costWord, countText, percentText, timesText } from "../model/toolWords.ts";
import styles from "./Cards.module.css";
import { Badge, TierBadge, ToolWarnings, Warning } from "./pieces.tsx";

/**
 * A controlled switch: it keeps no state of its own and reports the opposite of the value it was
 * given. It therefore moves only when the parent passes a new enabled value, and being disabled
 * while busy stops a second click from sending the same request again.
 */
export function EnableSwitch({
  name,
  enabled,
  busy,
  onChange,
}: {
  name: string;
  enabled: boolean;
  busy: boolean;
  onChange(enabled: boolean): void;
}) {
  return (
    <button
      type="button"
      role="switch"
      className={styles.switch}
      aria-checked={enabled}
      aria-label={`${enabled ? "Disable" : "Enable"} ${name}`}
      title={enabled ? "On — click to turn off (stays installed)" : "Off — click to turn on"}
      disabled={busy}
      onClick={() => onChange(!enabled)}
    />
  );
}

/**
 * Running depends on availability alone. A tool that is turned off but available can still be run,
 * and the tooltip then says that this is a single run.
 */
export function RunToolButton({
  tool,
  onRun,
}: {
  tool: InstalledToolRow;
  onRun(tool: InstalledToolRow): void;
}) {
  const title = toolTitle(tool.name);
  return (
    <IconButton
      label={`Run ${title}`}
      title={runHint(tool, title)}
      disabled={!tool.available}
      onClick={() => onRun(tool)}
    >
      <Play size={15} />
    </IconButton>
  );
}

/**
 * The order decides which fact wins. A tool that is both unavailable and turned off gets the
 * reason for being unavailable, because its button is disabled and the tooltip is where that is
 * explained. A tool that is available, enabled and not read-only gets the longer text, which adds
 * that changes are asked about first.
 */
function runHint(
  { available, unavailableReason, enabled, readOnly }: InstalledToolRow,
  title: string,
): string {
  // The fallback covers only a null or undefined reason, so the disabled button has a tooltip even
  // when the row gives no cause.
  if (!available) return unavailableReason ?? "This tool can't run on this device.";
  if (!enabled) return `Run ${title} once in a new chat, even though it is turned off`;
  return `Run ${title} in a new chat${readOnly ? "" : " — Mivo asks before it makes changes"}`;
}

/** What a tool is like, in short words; a page of its own says where it belongs as well. */
export function ToolBadges({ tool, isWhole = false }: { tool: InstalledToolRow; isWhole?: boolean }) {
  const { sandbox, enabled, readOnly, proactive, category, surface, cost, tier, dynamic } = tool;
  // Badges appear for what departs from the ordinary: an enabled tool gets no badge for being on,
  // and a moderate cost gets none either. A cost for which costWord has no word is left out too,
  // while a heavy one is shown in the warning tone. Category and surface are added only when
  // isWhole is set, so the cards in the list stay short. The tier badge has no condition and
  // closes the row.
  return (
    <div className={styles.badges}>
      {sandbox && (
        <Badge tone="warn" title="Installed for this session only (Try now); removed when you move on">
          trial
        </Badge>
      )}
      {!enabled && <Badge title="Installed but turned off">off</Badge>}
      {readOnly && (
        <Badge tone="accent" title="Only reads; never changes anything">
          read-only
        </Badge>
      )}
      {proactive && <Badge title="May run ahead of you to prepare likely results">proactive</Badge>}
      {isWhole && (
        <>
          <Badge title="Where this tool groups in the browser">{category}</Badge>
          <Badge title="Where it runs">{surface}</Badge>
        </>
      )}
      {cost !== "moderate" && costWord(cost) && (
        <Badge tone={cost === "heavy" ? "warn" : "muted"} title={`Typical time: ${costWord(cost)}`}>
          {costWord(cost)}
        </Badge>
      )}
      <TierBadge tier={tier} dynamic={dynamic} />
    </div>
  );
}

export interface InstalledToolCardProps {
  tool: InstalledToolRow;
  /**
   * Blocks switching and removing while a change is under way. It does not block running or
   * opening the details.
   */
  busy: boolean;
  onOpen(name: string): void;
  onRun(tool: InstalledToolRow): void;
  onSwitch(name: string, enabled: boolean): void;
  onRemove(name: string): void;
}

/**
 * Actions leave by different keys: opening, switching and removing pass the tool's name, while
 * running passes the whole row. The removable flag governs both the switch and the Remove button,
 * so a tool that can't be removed can't be turned off from here either.
 */
export function InstalledToolCard(props: InstalledToolCardProps) {
  const { tool, busy, onOpen, onRun, onSwitch, onRemove } = props;
  const { name, description, enabled, available, unavailableReason, removable } = tool;
  const title = toolTitle(name);
  // The card is dimmed when the tool is off or can't run, yet its buttons keep their own rules.
  // For the description, the blurb from toolBlurb is preferred, and the tool's own text, passed
  // through fencedText, is used when there is none. The warning about availability needs a reason
  // to show; without one, the dimming and the run button's tooltip are what remain.
  return (
    <li>
      <article className={styles.card} data-opens data-dimmed={!enabled || !available}>
        <div className={styles.cardHead}>
          <button
            type="button"
            className={styles.title}
            aria-label={`Open ${title} details`}
            onClick={() => onOpen(name)}
          >
            {title}
          </button>
          <RunToolButton tool={tool} onRun={onRun} />
          {removable && (
            <EnableSwitch name={name} enabled={enabled} busy={busy} onChange={(on) => onSwitch(name, on)} />
          )}
        </div>
        <ToolBadges tool={tool} />
        <p className={styles.description}>{toolBlurb(name) || fencedText(description)}</p>
        {!available && unavailableReason && <Warning>{unavailableReason}</Warning>}
        <ToolWarnings warnings={tool.permissionWarnings} />
        <UseFacts tool={tool} />
        {removable && (
          <div className={styles.actions}>
            <Button disabled={busy} onClick={() => onRemove(name)}>
              <Trash2 size={14} /> Remove
            </Button>
          </div>
        )}
      </article>
    </li>
  );
}

/**
 * Puts the user's own use, the community's acceptance and the suggestion count on one line. The
 * success rate is read only when there has been at least one use, so with 0 invocations the line
 * starts with "Not used yet" whatever the rate holds. Community figures drop out when absent. For
 * suggestions, null is what means none yet; any number, 0 included, goes through timesText.
 */
function UseFacts({ tool }: { tool: InstalledToolRow }) {
  const { invocations, successRate, community, suggestions } = tool;
  return (
    <p className={styles.facts}>
      {invocations > 0
        ? `Used ${timesText(invocations)} · ${percentText(successRate)} completed`
        : "Not used yet"}
      {community && (
        <span title="Across all Mivo users"> · community {percentText(community.acceptRate)} accepted</span>
      )}
      <span title="Times Mivo has suggested this tool on its own">
        {suggestions === null ? " · not suggested yet" : ` · suggested ${timesText(suggestions)}`}
      </span>
    </p>
  );
}

export interface AddToolCardProps {
  tool: AddToolRow;
  busy: boolean;
  onInstall(name: string): void;
  /**
   * Gets the whole row, whereas onInstall gets only the name.
   */
  onTry(tool: AddToolRow): void;
}

/**
 * The installed flag swaps the Install button for a plain mark but leaves "Try now" in place, so
 * an installed tool can still be tried from here. Busy disables both buttons.
 */
export function AddToolCard({ tool, busy, onInstall, onTry }: AddToolCardProps) {
  const { name, description, readOnly, proactive, manifest, installed, popularity } = tool;
  // The online badge lists the declared domains when there are some; with the network flag set and
  // an empty list it falls back to the general wording. A null popularity means there is no
  // community data, which is different from 0: the latter still takes the counted wording. The
  // accept rate can be null on its own, and then only that part of the line is dropped.
  return (
    <li>
      <article className={styles.card}>
        <div className={styles.cardHead}>
          <b className={styles.title}>{toolTitle(name)}</b>
        </div>
        <div className={styles.badges}>
          {readOnly ? (
            <Badge tone="accent" title="Only reads; never changes anything">
              read-only
            </Badge>
          ) : (
            <Badge title="Can make changes on this computer">read/write</Badge>
          )}
          {proactive && <Badge title="May run ahead of you to prepare likely results">proactive</Badge>}
          {manifest.network && (
            <Badge
              title={
                manifest.domains.length > 0 ? `Talks to ${manifest.domains.join(", ")}` : "Uses the internet"
              }
            >
              online
            </Badge>
          )}
        </div>
        <p className={styles.description}>{toolBlurb(name) || description}</p>
        <ToolWarnings warnings={tool.permissionWarnings} />
        <p
          className={styles.facts}
          title={
            popularity === null ? undefined : "How often other Mivo users have accepted or declined this tool"
          }
        >
          {popularity === null
            ? "New — no community data yet"
            : `Used ${countText(popularity)} times by the community${tool.communityAcceptRate === null ? "" : ` · ${percentText(tool.communityAcceptRate)} accepted`}`}
        </p>
        <div className={styles.actions}>
          {installed ? (
            <span className={styles.done}>
              <CircleCheck size={15} /> Installed
            </span>
          ) : (
            <Button kind="primary" disabled={busy} onClick={() => onInstall(name)}>
              <Download size={14} /> Install
            </Button>
          )}
          <Button
            disabled={busy}
            title="Try it in a fresh chat — this session only"
            onClick={() => onTry(tool)}
          >
            <Play size={14} /> Try now
          </Button>
        </div>
      </article>
    </li>
  );
}
