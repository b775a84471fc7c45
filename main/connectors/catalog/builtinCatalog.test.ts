/*
 * Checks the built-in catalogue from three sides: the order and availability of its rows on two
 * platforms, who may see which entries, and which values users may set. The first two run on the
 * real entries, so adding, moving or retiring a connector changes the expected ids and counts
 * here.
 */
import { expect, test } from "vitest";
import { connectorConfigValues } from "../../core/settings/connectorConfig.ts";
import { builtinConnectorCatalog, catalogForAudience } from "./builtinCatalog.ts";
import { listCatalogConnectors } from "./listCatalogConnectors.ts";

const catalog = builtinConnectorCatalog("https://console.test/");

test.each([
  [
    "darwin",
    "jira-mcp notion slack google-drive morvane-cloud suite-relay m365 amp-mcp grafana-mcp gong desk-relay excel-mcp",
  ],
  [
    "win32",
    "jira-mcp notion slack google-drive morvane-cloud suite-relay desk-relay excel-mcp m365 amp-mcp grafana-mcp gong",
  ],
])("on %s what can be used comes first", (platform, ids) => {
  // Connectors of equal rank keep their catalogue order. On darwin desk-relay and excel-mcp drop
  // to the end, behind those that are merely not routable.
  const rows = listCatalogConnectors(catalogForAudience(catalog, { audience: "public" }), { platform });
  expect(rows.map(({ id }) => id).join(" ")).toBe(ids);
  for (const { routable, available, availabilityReason } of rows) {
    expect({ available, told: availabilityReason !== null }).toEqual({
      available: routable === true,
      told: routable !== true,
    });
  }
});

test("what only the makers or a rehearsal may see stays hidden", () => {
  // The added draft is internal. It raises 12 to 13 for the internal audience, while the public
  // rehearsal gains three retired entries and still doesn't see it.
  const known = [...catalog, { ...catalog[0], id: "draft", audience: "internal" }] as typeof catalog;
  const count = (audience: string, isDemo = false) => catalogForAudience(known, { audience, isDemo }).length;
  expect([count("public"), count("internal"), count("public", true)]).toEqual([12, 13, 15]);
});

// A pattern must fit the whole trimmed value, and a broken pattern drops the value instead of
// throwing. Without a pattern, a tab or 201 characters are still refused. OTHER is no declared
// field, so it is dropped in every row.
test.each([
  ["[a-z]+", " north ", "north"],
  ["[a-z]+", "north1", undefined],
  ["[a-z", "north", undefined],
  [undefined, "a\tb", undefined],
  [undefined, "x".repeat(201), undefined],
])("with the pattern %s the value %j is kept as %j", (pattern, given, kept) => {
  const connector = { id: "shop", config: [{ key: "REGION", pattern }] };
  expect(connectorConfigValues(connector, { REGION: given, OTHER: "x" })).toEqual(
    kept ? { REGION: kept } : {},
  );
});
