import type { ToolRegistry } from "../../../common/tools/toolRegistry.ts";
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
  let inventoryKey = "";

  function recordInventorySnapshot(registry: ToolRegistry): void {
    const counts = { tool_count: registry.names().size, connected_connector_count: connected() };
    const key = Object.values(counts).join(":");
    if (key === inventoryKey) return;
    inventoryKey = key;
    telemetry.record("inventory_snapshot", counts);
  }

  tools.onRebuild(recordInventorySnapshot);
}
