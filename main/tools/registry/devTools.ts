/** The tools that drive git, GitHub's client and the programs of the user's projects. */
import type { FrontierConfig, WatchService } from "../../../common/tools/services.ts";
import type { ToolDefinition } from "../../../common/tools/toolDefinition.ts";
import { createFixPrTool } from "../fixes/fixPr.ts";
import { createGitDescribeTool } from "../git/gitDescribe.ts";
import { createUpgradePackagesTool } from "../packages/upgradePackages.ts";
import { createMergePrTool } from "../pulls/mergePr.ts";
import { createRaisePrTool } from "../pulls/raisePr.ts";
import { createReplyReviewTool } from "../pulls/replyReview.ts";
import { createRequestReviewTool } from "../pulls/requestReview.ts";
import { createReviewPrTool } from "../pulls/reviewPr.ts";
import { createWatchPrTool } from "../pulls/watchPr.ts";
import { createAddScreenshotTool } from "../servers/addScreenshot.ts";
import { createStartLocalTool } from "../servers/startLocal.ts";
import { createStandupBriefTool } from "../standup/standupBrief.ts";

export interface DevToolsOptions {
  /** Without it `fix_pr` only lists what needs judgement. */
  frontier?: FrontierConfig;
  /** Without them `watch_pr` says that nothing is watched. */
  watches?: WatchService;
}

/** In the order in which the model is told of them. */
export function createDevTools({ frontier, watches }: DevToolsOptions = {}): ToolDefinition[] {
  return [
    createGitDescribeTool(),
    createRaisePrTool(),
    createReviewPrTool(),
    createFixPrTool({ frontier }),
    createRequestReviewTool(),
    createReplyReviewTool(),
    createWatchPrTool({ watches }),
    createUpgradePackagesTool(),
    createAddScreenshotTool(),
    createStartLocalTool(),
    createMergePrTool(),
    createStandupBriefTool(),
  ];
}
