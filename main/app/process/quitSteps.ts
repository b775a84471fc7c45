/** What ends before the program does, in this order. */
const quitOrder = [
  "tray icon",
  "windows",
  "activity history",
  "sign-in",
  "telemetry",
  "hooks",
  "routines",
  "voice",
  "personal agent",
  "remote devices",
  "turns",
  "approvals",
  "background tasks",
  "helper processes",
  "coding agents",
  "watches",
  "connectors",
  "agent server",
  "chats",
  "memory",
] as const;

export type QuitStep = (typeof quitOrder)[number];

export interface QuitSteps {
  add(step: QuitStep, end: () => void): void;
  /** Runs each end once; one that fails keeps no other from running. */
  onBeforeQuit(): void;
}

export function createQuitSteps(onFailure: (step: QuitStep, error: unknown) => void): QuitSteps {
  const ends = new Map<QuitStep, (() => void)[]>();
  return {
    add: (step, end) => void ends.set(step, [...(ends.get(step) ?? []), end]),
    onBeforeQuit() {
      for (const step of quitOrder) {
        const due = ends.get(step) ?? [];
        ends.delete(step);
        for (const end of due) {
          try {
            end();
          } catch (error) {
            onFailure(step, error);
          }
        }
      }
    },
  };
}
