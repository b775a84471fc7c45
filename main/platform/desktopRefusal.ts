/** The user, or the desktop in their name, doesn't allow what was asked for. */
export class DesktopRefusal extends Error {
  constructor() {
    super("The desktop doesn't allow it.");
  }
}
