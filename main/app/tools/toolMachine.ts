import type { AvailabilityEnv } from "../../../common/tools/toolAssessment.ts";
import { isOnPath } from "../../core/process/searchPath.ts";
import type { Program } from "../process/programFrame.ts";

/** What tools may use of every desktop. */
const desktopServices = { spawn: true, capture: true, clipboard: true, images: true };

/** What this machine has for tools. */
export function toolMachine({ shell, env, home }: Program): AvailabilityEnv {
  return {
    platform: shell.app.platform,
    hasBin: (name) => isOnPath(name, { env, home }),
    capabilities: desktopServices,
  };
}
