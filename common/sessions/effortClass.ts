/** The size of a turn. */
export type EffortClass = "reflex" | "read" | "investigate";
