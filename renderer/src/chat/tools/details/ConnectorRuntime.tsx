/** What runs a connector, how far it is confined, and, for an installed one, whether it may run without that. */
import { useEffect, useState } from "react";
import type { ConnectorListEntry } from "../../../../../common/connectors/connectorListEntry.ts";
import type {
  RuntimeComponent,
  RuntimeComposition,
} from "../../../../../common/connectors/runtimeComposition.ts";
import { joinLabel, type LabelPart, quoteLabel } from "../../../../../common/text/labels.ts";
import { Button } from "../../../../shared/controls/controls.tsx";
import { ShieldCheck } from "../../../../shared/controls/icons.ts";
import { usePageApi } from "../../../../shared/state/pageApi.ts";
import { LabeledValue, Warning } from "../cards/pieces.tsx";
import styles from "./Details.module.css";

export interface ConnectorRuntimeProps {
  connector: ConnectorListEntry;
  /** Whether a change of catalogs or installations runs. */
  overrideBusy: boolean;
  /**
   * Takes the key of the installation, which is not the connector's `id`.
   */
  onOverride(keyId: string, isGranted: boolean): void;
}

/**
 * Fetches the report on all connectors and picks this one's part from it. Nothing is shown until
 * the report is there, or if it doesn't know the connector.
 */
export function ConnectorRuntime({ connector: { id, connection }, ...actions }: ConnectorRuntimeProps) {
  const api = usePageApi();
  const [report, setReport] = useState<RuntimeComposition | null>(null);
  // Taken out as a plain value so that the effect compares its content; the override object may be
  // a new one with each list.
  const grantedAt = connection?.confinementOverride?.grantedAt;
  // biome-ignore lint/correctness/useExhaustiveDependencies: these tell that the report is another one.
  useEffect(() => {
    // Guards against a late answer: once the effect has been cleaned up, by unmounting or by a
    // newer request, the older report must not overwrite anything.
    let isShown = true;
    // A request that fails is ignored, so an earlier report stays on display.
    api.runtimeComposition().then(
      (next) => isShown && setReport(next),
      () => {},
    );
    return () => {
      isShown = false;
    };
  }, [api, id, connection?.status, grantedAt]);
  // Looked up by the current `id` on each render, so a report fetched for another connector still
  // gives the right part after a switch.
  const component = report?.components.find((component) => component.id === id);
  return report && component ? (
    <ConnectorRuntimeBlock report={report} component={component} {...actions} />
  ) : null;
}

/**
 * Puts one component's part of the report into words: its origin, what it contributes, its
 * confinement, further findings, and the button to grant or revoke an override.
 */
function ConnectorRuntimeBlock({
  report,
  component: { id, origin, version, operations, confinement, provenance },
  overrideBusy,
  onOverride,
}: Omit<ConnectorRuntimeProps, "connector"> & { report: RuntimeComposition; component: RuntimeComponent }) {
  const { declared, enforcement, override } = confinement;
  const findings = report.findings.filter(({ connectorId }) => connectorId === id);
  // Decides both the wording of the warning and whether an unconfined run is offered at all.
  const isBlocked = findings.some(({ code }) => code === "confinement-required-unavailable");
  // Empty for anything not installed, which hides both override boxes: only an installation has a
  // key to grant for.
  const keyId = provenance.kind === "installed" ? provenance.keyId : "";
  // With `||`, an empty reason also falls back to the platform's summary.
  const reason = enforcement?.reason || report.platform.confinement.summary;
  // The source is named by its label, else by its id, else as unnamed. Only the first 12
  // characters of the digest are shown, enough to compare by eye.
  const from: LabelPart[] =
    provenance.kind === "installed"
      ? [
          {
            mivo: `from ${quoteLabel(provenance.sourceLabel ?? provenance.sourceId ?? "an unnamed source")}`,
          },
          { mivo: provenance.digest ? `sha256 ${provenance.digest.slice(0, 12)}` : "" },
        ]
      : [];
  // Confinement is mentioned only if the connector declares it. Level "partial" gives the confined
  // line; any other level, or no enforcement at all, gives the warning. The two finding codes
  // filtered out below concern that same matter, so listing them would tell it twice. The offer to
  // run unconfined disappears once an override exists, and the button to revoke it takes its
  // place.
  return (
    <LabeledValue label="Runtime">
      <div className={styles.runtime}>
        <p>
          {joinLabel([
            { mivo: origin === "installed" ? "Installed bundle" : "Built into Mivo" },
            { mivo: version ? `version ${quoteLabel(version)}` : "" },
            ...from,
          ])}
        </p>
        {operations.length > 0 && (
          <p>Contributes {operations.map((operation) => quoteLabel(operation)).join(", ")}</p>
        )}
        {declared &&
          (enforcement?.level === "partial" ? (
            <p className={styles.confined}>
              <ShieldCheck size={14} aria-hidden /> Confined by{" "}
              {joinLabel([{ theirs: enforcement.backend }, { theirs: enforcement.reason }])}
            </p>
          ) : (
            <Warning>
              {isBlocked ? "Blocked before launch, confinement required:" : "Not confined:"}{" "}
              {quoteLabel(reason)}
            </Warning>
          ))}
        {findings
          .filter(({ code }) => !/^confinement-(?:not-enforced|required-unavailable)$/.test(code))
          .map(({ code, detail }) => (
            <Warning key={code}>{detail}</Warning>
          ))}
        {keyId && isBlocked && !override && (
          <div className={styles.override}>
            <p>Mivo blocked this connector because required confinement is unavailable. Backend: {reason}</p>
            <Button disabled={overrideBusy} onClick={() => onOverride(keyId, true)}>
              {overrideBusy ? "Applying…" : "Allow unconfined run"}
            </Button>
          </div>
        )}
        {keyId && override && (
          <div className={styles.override}>
            <p>
              Running without required confinement. Override granted by {override.grantedBy} at{" "}
              {override.grantedAt}.
            </p>
            <Button disabled={overrideBusy} onClick={() => onOverride(keyId, false)}>
              {overrideBusy ? "Applying…" : "Revoke override"}
            </Button>
          </div>
        )}
      </div>
    </LabeledValue>
  );
}
