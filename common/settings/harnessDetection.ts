/** Whether a coding-agent program is installed, as the settings page shows it. */
export interface HarnessDetection {
  key: string;
  label: string;
  found: boolean;
  /** Also of a program that can't be run. */
  path: string | null;
  version: string | null;
  /** Why it can't be used, when that is more than that it isn't there. */
  error: string | null;
}
