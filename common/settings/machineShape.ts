/** What a machine is mostly used for, told by the programs on it. */
export interface MachineShape {
  /** Programs on the search path. */
  tools: string[];
  apps: string[];
  /** The coding agents among the tools. */
  frontier: string[];
  shape: "developer" | "creative" | "general";
}
