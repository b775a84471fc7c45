/** The machine and the window that was in front when the user asked. */
export interface DesktopContext {
  platform?: string;
  arch?: string;
  home?: string;
  timeZone?: string;
  frontApp?: string;
  windowTitle?: string;
  screenFeatures?: unknown;
  [field: string]: unknown;
}
