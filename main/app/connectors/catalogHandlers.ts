/** Lets the pages add catalogs, and review, install and remove what they offer. Failures come back as codes. */
import {
  type CatalogMutationResult,
  type CatalogView,
  emptyCatalogView,
  type SyncFailure,
} from "../../../common/connectors/distribution.ts";
import { errorText, recordOf, trimmed } from "../../../common/records.ts";
import { indentText } from "../../../common/text/text.ts";
import { codeOf, DistributionError } from "../../connectors/distribution/keys/distributionError.ts";
import type { ToolDistribution } from "../../connectors/distribution/toolDistribution.ts";
import type { PageHandlers } from "../process/pageHandlers.ts";

export interface CatalogHandlersOptions {
  distribution: ToolDistribution;
  warn(line: string): void;
  /** Who answers for letting a connector run unconfined. */
  confinementGrantor(): string;
}

/**
 * What a change that went through reports. It can be null, which `changedAndSynced` uses for
 * "nothing changed yet".
 */
type Applied = Extract<CatalogMutationResult, { ok: true }>["applied"];

export function registerCatalogIpc(
  pages: PageHandlers,
  { distribution, warn, confinementGrantor }: CatalogHandlersOptions,
): void {
  // For answers that already report a failure: if the list can't be read either, the page gets an
  // empty view instead of a second error.
  const viewNow = (): Promise<CatalogView> => distribution.list().catch(() => emptyCatalogView);

  /** Never fails. `noun`: what the log calls it. */
  async function changed(noun: string, change: () => Promise<Applied>): Promise<CatalogMutationResult> {
    try {
      // The fields are evaluated in order, so the snapshot is read after the change and shows its
      // effect.
      return { ok: true, applied: await change(), failures: [], snapshot: await distribution.list() };
    } catch (error) {
      return refused(noun, error);
    }
  }

  /** Answers its code. */
  function logFailure(noun: string, error: unknown): string {
    const code = codeOf(error, "distribution-failed");
    // A message of several lines stays indented below its first line in the log. The first line
    // loses its indent again, as it follows the dash.
    warn(`morvane-mivo: ${noun} failed: ${code} — ${indentText(errorText(error)).trimStart()}`);
    return code;
  }

  async function refused(noun: string, error: unknown): Promise<CatalogMutationResult> {
    const reason = { code: logFailure(noun, error), message: errorText(error) };
    return { ok: false, error: reason, failures: failuresOf(error), snapshot: await viewNow() };
  }

  /** A change of the catalogs stands also when they can't be read after it. */
  async function changedAndSynced(change: () => Promise<Applied>): Promise<CatalogMutationResult> {
    const noun = "distribution mutation";
    // Tells the two kinds of failure apart in the catch: still null means that the change itself
    // didn't happen, anything else that only the sync or the listing after it failed.
    let applied: Applied = null;
    try {
      applied = await change();
      const failures = await distribution.sync();
      return { ok: true, applied, failures, snapshot: await distribution.list() };
    } catch (error) {
      if (!applied) return refused(noun, error);
      const code = logFailure(noun, error);
      const listed = failuresOf(error);
      // The source named by the error comes first, then the one in the change's own result, else
      // null.
      const own = error instanceof DistributionError ? error.sourceId : null;
      const sourceId = own ?? (trimmed(recordOf(applied).sourceId) || null);
      // An error without a list still yields one entry. If adding a catalog gave the source "s1"
      // and the sync then throws a plain error, the answer is `ok: true` with one failure that
      // carries the error's code and "s1".
      const failures = listed.length > 0 ? listed : [{ code, sourceId }];
      return { ok: true, applied, failures, snapshot: await viewNow() };
    }
  }

  const plan = (kind: "install" | "remove", ref: unknown) =>
    changed("distribution plan", async () => ({
      kind: "plan",
      plan: await distribution.plan({ kind, ref }),
    }));
  const apply = (reviewed: unknown) => changed("distribution mutation", () => distribution.apply(reviewed));
  const override = (keyId: unknown, change: (keyId: string) => Promise<Applied>) =>
    changed("confinement override mutation", async () => {
      // Thrown inside `changed`, so a blank key comes back to the page as a refusal with a code
      // and not as a rejected call. The key is trimmed only for this check and is passed on as it
      // was given.
      if (!trimmed(keyId)) throw new Error("Tool distribution is unavailable");
      return change(keyId as string);
    });

  pages.handle("catalogList", (_, query) => distribution.list(query));
  // The change is null, so a sync that fails here is a refusal: there is nothing that could stand
  // in spite of it.
  pages.handle("catalogSync", () => changedAndSynced(async () => null));
  pages.handle("catalogAdd", (_, given) =>
    changedAndSynced(() => {
      const { label, url } = recordOf(given);
      // The page gives only the label and the address; the type of the source is fixed here.
      return distribution.apply({ kind: "add-catalog", source: { type: "generic-registry", label, url } });
    }),
  );
  pages.handle("catalogRemove", (_, id) =>
    changedAndSynced(() => distribution.apply({ kind: "remove-catalog", source: { id } })),
  );
  pages.handle("catalogPlanInstall", (_, ref) => plan("install", ref));
  pages.handle("catalogPlanRemove", (_, ref) => plan("remove", ref));
  // Installing and removing take the same way from here: the plan that was reviewed is handed back
  // and applied.
  pages.handle("catalogInstall", (_, reviewed) => apply(reviewed));
  pages.handle("catalogUninstall", (_, reviewed) => apply(reviewed));
  pages.handle("catalogGrantConfinementOverride", (_, keyId) =>
    override(keyId, (keyId) => distribution.grantConfinementOverride(keyId, confinementGrantor())),
  );
  pages.handle("catalogRevokeConfinementOverride", (_, keyId) =>
    override(keyId, (keyId) => distribution.revokeConfinementOverride(keyId)),
  );
}

/**
 * Gives an empty list for other errors and for those that carry no failures, so callers can check
 * its length straight away.
 */
function failuresOf(error: unknown): SyncFailure[] {
  return (error instanceof DistributionError && error.failures) || [];
}
