/** Starts new chats around one tool, from the tools pages. */
import { toolMention } from "../../../../common/tools/toolMention.ts";
import { toolTitle } from "../../../shared/text/toolTitle.ts";
import type { StarterTool } from "../tools/model/starterTools.ts";
import { draftOf, newChatText } from "./chatState.ts";
import type { Drafts } from "./drafts.ts";
import type { Navigation } from "./navigation.ts";
import type { RootContext } from "./rootContext.ts";
import type { Sends } from "./sends.ts";

export interface ToolRuns {
  /** Has the agent use a tool in a new chat. */
  runToolNow(name: string): void;
  /** Lends the next chat a tool that isn't installed, with something to ask for. */
  tryCatalogTool(tool: StarterTool): Promise<void>;
  /** Has the agent find out, in a new chat, why a connector fails. */
  askAboutConnector(id: string): void;
}

export function createToolRuns(
  { api, store }: RootContext,
  { startNewChat, closeSettings }: Pick<Navigation, "startNewChat" | "closeSettings">,
  { startTask }: Pick<Sends, "startTask">,
  { changeDraft }: Pick<Drafts, "changeDraft">,
): ToolRuns {
  return {
    runToolNow(name) {
      void startNewChat();
      const emptyText = `Running ${toolTitle(name)}…`;
      store.set({ emptyText });
      void startTask(toolMention(name)).then((isTaken) => {
        if (!isTaken && store.get().emptyText === emptyText) store.set({ emptyText: newChatText });
      });
    },
    askAboutConnector(id) {
      closeSettings();
      void api.askAboutConnectorError(id).catch(() => {});
    },
    async tryCatalogTool(tool) {
      const { name, description, command, tier, manifest, proactive, examplePrompt } = tool;
      const tried = await api
        .tryTool({ name, description, command, tier, manifest, proactive, examplePrompt })
        .catch(() => null);
      if (!tried) return;
      void startNewChat();
      const warnings = tried.warnings.join(" ");
      if (!tried.ok) {
        store.set({ emptyText: `Couldn't start a trial of ${name}. ${warnings}`.trim() });
        return;
      }
      store.set({
        emptyText: warnings
          ? `Trying ${name} for this session — ${warnings} Press ⏎ to run.`
          : `Trying ${name} for this session. Press ⏎ to run, or edit the prompt first.`,
      });
      // What the user was writing stays.
      const { text } = draftOf(store.get());
      if (!text.trim()) changeDraft({ text: tried.examplePrompt || examplePrompt });
    },
  };
}
