import type { PageApi } from "../common/pages/channels/pageChannels.ts";
import { callsTools, type ModelService } from "./services/modelService.ts";

/** Has the agent call one tool, with the user's consent, and gives what the model is told of it. */
export async function toolTurn(
  page: PageApi,
  service: ModelService,
  tool: string,
  args: Record<string, unknown>,
): Promise<string> {
  service.answer(callsTools([tool, args]));
  const stop = page.onApproval(({ id }) => void page.approve(id));
  const done = new Promise<void>((resolve) => {
    page.onBusy(({ busy }) => {
      if (!busy) resolve();
    });
  });
  await page.startChat("Use the tool");
  await done;
  stop();
  return JSON.stringify(service.chats().at(-1)?.messages);
}
