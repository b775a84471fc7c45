import type { TelemetryArea } from "../telemetry/startTelemetry.ts";
import type { ToolRegistryService } from "./toolRegistryService.ts";

export interface InventoryOptions {
  telemetry: Pick<TelemetryArea, "record">;
  tools: Pick<ToolRegistryService, "onRebuild">;
  /** How many connectors are connected now. */
  connected(): number;
}

/** Counts what the agent has to work with, now and whenever there is more or less of it. */
export function countInventory({ telemetry, tools, connected }: InventoryOptions): void {
  let known = "";
  tools.onRebuild((registry) => {
    const counts = { tool_count: registry.names().size, connected_connector_count: connected() };
    const text = JSON.stringify(counts);
    if (text === known) return;
    known = text;
    telemetry.record("inventory_snapshot", counts);
  });
}
