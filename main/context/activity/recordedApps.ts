/** Decides which windows may be recorded. */
import { type ActivityObservation, activityClean, sanitizeObservation } from "./activityRecords.ts";

export const ownAppNames = ["Mivo", "Morvane Mivo"];
/** What the program is called when it runs from a development tree. */
const developmentProcessName = "node";

/** Never recorded, whatever the user lists. */
export const sensitiveAppNames = [
  "1Password",
  "Bitwarden",
  "Keychain Access",
  "KeePassXC",
  "LastPass",
  "Passwords",
  "SecurityAgent",
  "System Settings",
  "System Preferences",
  "loginwindow",
];

/** The window in front, as the desktop tells it. */
export interface FrontWindow {
  frontApp?: string;
  windowTitle?: string;
  windowTitleUnavailable?: string;
}

const unrecorded = foldedNames([...ownAppNames, ...sensitiveAppNames, developmentProcessName]);

/** Null for a window that isn't to be recorded. With a list of applications, only those are. */
export function observationFromContext(
  context: FrontWindow | null | undefined,
  { now, includeOnlyApps = [] }: { now: number; includeOnlyApps?: readonly string[] },
): ActivityObservation | null {
  const app = activityClean(context?.frontApp);
  const included = foldedNames(includeOnlyApps);
  if (!app || unrecorded.has(app.toLowerCase())) return null;
  if (included.size > 0 && !included.has(app.toLowerCase())) return null;
  const { windowTitle: title, windowTitleUnavailable: titleUnavailable } = context ?? {};
  return sanitizeObservation({ app, title, titleUnavailable, ts: now }, { now });
}

function foldedNames(names: readonly string[]): Set<string> {
  return new Set(names.map((name) => activityClean(name).toLowerCase()).filter(Boolean));
}
