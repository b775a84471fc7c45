/*
 * Turns catalogue entries into rows that say whether a connector can be used on this machine and,
 * if not, why. Entries that fail the trust check are left out; the others are checked against the
 * machine, marked and sorted by usability.
 */
import type { ConnectorCatalogEntry } from "../../../common/connectors/connectorEntry.ts";
import type { ListedConnector } from "../../../common/connectors/connectorListEntry.ts";
import type { AvailabilityEnv } from "../../../common/tools/toolAssessment.ts";
import { checkRecommendationTrust } from "../../../common/tools/trust.ts";
import { checkRequirements } from "../../tools/registry/requirements.ts";

/** The connectors that may be recommended, those first that can be used here. */
export function listCatalogConnectors(
  catalog: readonly ConnectorCatalogEntry[],
  machine: AvailabilityEnv = {},
): ListedConnector[] {
  const rows = catalog.flatMap((entry): ListedConnector[] => {
    const { recommender, trust, requires, install, packages = [] } = entry;
    const { allowed, effectiveTrust } = checkRecommendationTrust({
      recommenderTrust: recommender,
      targetTrust: trust,
    });
    if (!allowed) return [];
    const found = checkRequirements({ requires, surface: "desktop" }, machine);
    // A connector with packages isn't held back by its install note. The machine's own reason
    // comes first where both exist.
    const notYet = packages.length === 0 ? install?.unavailable : undefined;
    const availabilityReason = found.reason ?? (notYet || null);
    return [
      {
        ...entry,
        effectiveTrust,
        available: availabilityReason === null,
        availabilityReason,
        runnableHere: !found.wrongPlatform && !found.offSurface,
      },
    ];
  });
  // The sort is stable and works on the new array, so equal rows keep the catalogue's order and
  // the catalogue itself stays unchanged.
  return rows.sort((one, other) => placeOf(one) - placeOf(other));
}

function placeOf({ runnableHere, routable }: ListedConnector): number {
  if (!runnableHere) return 2;
  return routable === true ? 0 : 1;
}
