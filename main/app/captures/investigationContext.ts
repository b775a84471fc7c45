import type { DesktopContext } from "../../../common/sessions/desktopContext.ts";
import type { Settings } from "../../../common/settings/settings.ts";
import { capturePlan } from "../../context/desktop/capturePlan.ts";
import type { DesktopSight } from "./desktopSight.ts";

/** What may have to do with a failure that the user asks about: the window in front, and the text they copied. */
export async function investigationContext(
  sight: DesktopSight,
  { captureContextLevel }: Pick<Settings, "captureContextLevel">,
): Promise<{ context: DesktopContext; copiedText: string }> {
  const { contextLevel } = capturePlan("window", { contextLevel: captureContextLevel });
  const [context, copiedText] = await Promise.all([sight.readContext(contextLevel), sight.readClipboard()]);
  return { context, copiedText };
}
