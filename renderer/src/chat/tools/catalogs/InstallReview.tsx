/** What an installation or a removal means, before the user agrees to it. */
import { useEffect, useRef } from "react";
import type { InstallProposal } from "../../../../../common/connectors/distribution.ts";
import { joinLabel } from "../../../../../common/text/labels.ts";
import { Button } from "../../../../shared/controls/controls.tsx";
import styles from "./Catalogs.module.css";

/**
 * Shows a proposal and reports the answer; it applies nothing itself. While busy both buttons are
 * disabled, so a change that is being applied can't be confirmed twice or cancelled from here.
 */
export function InstallReview({
  plan,
  busy,
  onConfirm,
  onCancel,
}: {
  plan: InstallProposal;
  busy: boolean;
  onConfirm(): void;
  onCancel(): void;
}) {
  const { kind, title, source, version } = plan;
  // The section has a tabIndex of -1, which lets code focus it without adding a stop to the Tab
  // order.
  const panel = useRef<HTMLElement>(null);
  // It was asked for far down the list.
  useEffect(() => {
    // Focusing would normally scroll as the browser sees fit. That is suppressed so that the next
    // line alone decides the position, with the panel's start at the top. Both run once per mount,
    // so a different plan needs a new key from the parent to be brought into view.
    panel.current?.focus({ preventScroll: true });
    panel.current?.scrollIntoView({ block: "start" });
  }, []);
  // Each part is marked as the app's own wording or as text from outside, so joinLabel can tell
  // the two apart.
  const summary = [
    joinLabel([{ mivo: "Source" }, { theirs: source.id }], " "),
    joinLabel([{ mivo: "exact version" }, { theirs: version }], " "),
  ];
  // The check reads plan.kind and not the destructured kind, because that is what narrows the plan
  // to the install shape which InstallTerms requires. A removal shows only title, source and
  // version.
  return (
    <section ref={panel} tabIndex={-1} className={styles.review} aria-label="Review">
      <h3>{joinLabel([{ mivo: `Review ${kind}:` }, { theirs: title }], " ")}</h3>
      <p>{summary.join(" · ")}</p>
      {plan.kind === "install" && <InstallTerms plan={plan} />}
      <div className={styles.buttons}>
        <Button kind={kind === "remove" ? "danger" : "primary"} disabled={busy} onClick={onConfirm}>
          {busy ? "Applying…" : kind === "remove" ? "Remove" : "Install pinned bundle"}
        </Button>
        <Button disabled={busy} onClick={onCancel}>
          Cancel
        </Button>
      </div>
    </section>
  );
}

function InstallTerms({
  plan: { publisher, signer, target, artifact, permissions, policy },
}: {
  plan: Extract<InstallProposal, { kind: "install" }>;
}) {
  // Permissions serve as their own React keys, so the list is expected to hold no duplicates.
  return (
    <>
      <p>
        Publisher: {publisher.name} ({publisher.trust}). {publisher.reason}
      </p>
      <p>
        Signature: {signer.status}. {signer.reason}
      </p>
      <p>
        Runs on {target.surface} over MCP {target.runtime}.
      </p>
      <p>
        <code>{artifact.identifier}</code>
      </p>
      <p>
        <code>SHA-256 {artifact.digest}</code>
      </p>
      <ul>
        {permissions.map((permission) => (
          <li key={permission}>{permission}</li>
        ))}
      </ul>
      <p>
        Safety floor: {policy.tierFloor}. {policy.reason}
      </p>
    </>
  );
}
