import { textOf } from "../../../common/records.ts";
import { joinLabel } from "../../../common/text/labels.ts";

/** The program and the window that were in front; empty when neither is known. */
export function frontAppLabel({ frontApp, windowTitle }: Record<string, unknown>): string {
  const [app, title] = [textOf(frontApp), textOf(windowTitle)];
  const unnamed = !app.trim() && title.trim() !== "";
  return joinLabel([unnamed ? { mivo: "an unnamed app" } : { theirs: app }, { theirs: title }], " — ");
}
