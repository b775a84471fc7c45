/** Where a run came from that an event of the system or of a service began. */
export interface HookOrigin {
  surface: "hook";
  hookId: string;
  hookRevision: number | null;
  invocationId: string;
  attended: boolean;
}

export function hookOrigin(run: {
  hookId?: unknown;
  hookRevision?: unknown;
  invocationId?: unknown;
  attended?: unknown;
}): HookOrigin {
  const text = (value: unknown) => (typeof value === "string" ? value : "");
  const { hookRevision: revision } = run;
  return {
    surface: "hook",
    hookId: text(run.hookId),
    hookRevision: typeof revision === "number" && Number.isFinite(revision) ? revision : null,
    invocationId: text(run.invocationId),
    attended: run.attended === true,
  };
}
