/** What a hook may do while nobody watches, and how the user changes that. */
import type { HookApprovalKey, HookApprovalView, HookDetail } from "../../../../common/hooks/hookViews.ts";
import { Button } from "../../../shared/controls/controls.tsx";
import { ShieldCheck } from "../../../shared/controls/icons.ts";
import styles from "./Hooks.module.css";
import type { HooksPanel } from "./model/hooksPanel.ts";

interface HookSectionProps {
  panel: HooksPanel;
  hook: HookDetail;
  disabled: boolean;
}

/**
 * Apart from the sharing box this is fixed text: the rules it tells of are not enforced here.
 */
export function HookSafety({ panel, hook, disabled }: HookSectionProps) {
  return (
    <section className={styles.section} aria-label="Execution safety">
      <h3>Execution safety</h3>
      <p>Unattended dispatch does not grant blanket permission to mutate your computer.</p>
      <div className={styles.safety}>
        <ShieldCheck size={18} aria-hidden />
        <span>
          Read-only tools may run automatically.
          <small>Other calls ask in this hook. Dangerous calls always ask.</small>
        </span>
      </div>
      <SharingBox
        panel={panel}
        checked={hook.execution.shareGlobalApprovals}
        disabled={disabled}
        note="Inherited attended-session approvals are visible and separately labelled."
      />
    </section>
  );
}

/**
 * Whatever isn't named here goes straight onto the `input`, so a new prop ends up there too unless
 * it is taken out first. The box is controlled: a click only asks the panel, and the tick follows
 * once the caller passes a new `checked`.
 */
export function SharingBox({
  panel,
  note,
  ...box
}: {
  panel: HooksPanel;
  note: string;
  checked: boolean;
  disabled: boolean;
}) {
  return (
    <label className={styles.box}>
      <input type="checkbox" {...box} onChange={({ target }) => void panel.shareApprovals(target.checked)} />
      <span>
        Share global approvals
        <small>{note}</small>
      </span>
    </label>
  );
}

/**
 * The inherited list shows only while sharing is on and gets no action, so global approvals can be
 * seen here but not revoked.
 */
export function HookApprovals({ panel, hook, disabled }: HookSectionProps) {
  const { needsReview, alwaysApproved, inheritedGlobal } = hook.approvals;
  // `approve` and `revoke` are handed over as bare functions and later called on the `action`
  // object, so they must work without the panel as their `this`.
  return (
    <section className={styles.section} aria-label="Approvals">
      <h3>Approvals</h3>
      <p>Rules belong to this hook and the exact tool version.</p>
      <HookApprovalList
        title="Needs review"
        rows={needsReview}
        empty="No pending hook-specific approvals."
        action={{ text: "Always approve", run: panel.approve }}
        disabled={disabled}
      />
      <HookApprovalList
        title="Always approved"
        rows={alwaysApproved}
        empty="Nothing is always approved for this hook."
        action={{ text: "Revoke", run: panel.revoke }}
        disabled={disabled}
      />
      {hook.execution.shareGlobalApprovals && (
        <HookApprovalList
          title="Inherited global approvals"
          rows={inheritedGlobal}
          empty="No global approvals are currently inherited."
        />
      )}
    </section>
  );
}

interface HookApprovalListProps {
  title: string;
  rows: readonly HookApprovalView[];
  empty: string;
  /**
   * Called with the whole row as the key. A list without an action has no buttons at all.
   */
  action?: { text: string; run(key: HookApprovalKey): Promise<void> };
  disabled?: boolean;
}

/**
 * A button also needs the row's tool and version, whatever `disabled` says: a rule holds for an
 * exact version of a tool, so a row that lacks either can be read but not acted upon.
 */
function HookApprovalList({ title, rows, empty, action, disabled = false }: HookApprovalListProps) {
  return (
    <section className={styles.approvals} aria-label={title}>
      <h4>{title}</h4>
      {rows.length === 0 && <p>{empty}</p>}
      <ul>
        {rows.map((row, place) => (
          // A call that was revoked may stand here more than once.
          // biome-ignore lint/suspicious/noArrayIndexKey: rows have no state of their own
          <li key={place}>
            <div>
              {/* Whole, since it is what the user agrees to. */}
              <code>{row.shape}</code>
              <small>{approvalFacts(row)}</small>
            </div>
            {action && (
              <Button disabled={disabled || !row.tool || !row.version} onClick={() => void action.run(row)}>
                {action.text}
              </Button>
            )}
          </li>
        ))}
      </ul>
    </section>
  );
}

/**
 * Leaves out what is missing, so no stray dots remain: a tool `a` of version `2` with 3
 * occurrences gives "a · 2 · 3 prompts", and without version and count just "a". A missing tool
 * becomes the word "tool".
 */
function approvalFacts({ tool, version, occurrences = 0 }: HookApprovalView): string {
  return [tool || "tool", version, occurrences > 0 && `${occurrences} prompts`].filter(Boolean).join(" · ");
}
