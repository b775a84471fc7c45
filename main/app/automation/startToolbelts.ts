/*
 * Keeps the user's toolbelts in a file, answers what pages ask about them and queues a prompt when
 * new tools turn up. Changes from pages run through `change`, which answers with a fresh snapshot
 * and tells it to the pages. New tools come in by another path: each rebuild of the registry hands
 * its names to an observer, which works with the same store and prompt queue as the page handlers.
 */
import { join } from "node:path";
import { errorText, recordOf } from "../../../common/records.ts";
import type { ToolbeltReply, ToolbeltSnapshot } from "../../../common/tools/toolbelts.ts";
import {
  createInstallPromptQueue,
  createToolObserver,
  type InstallPromptQueue,
} from "../../automation/toolbelts/installPrompts.ts";
import { defaultToolbeltId, ToolbeltError } from "../../automation/toolbelts/toolbeltRecords.ts";
import { ToolbeltStore } from "../../automation/toolbelts/toolbeltStore.ts";
import { attempt } from "../../turn/state/attempt.ts";
import type { Program } from "../process/programFrame.ts";
import type { ToolTrials } from "../tools/startUserTools.ts";
import type { ToolRegistryService } from "../tools/toolRegistryService.ts";

/** Lists of tools by which the user keeps order; tools that are new are offered for them. */
export function startToolbelts(
  program: Program,
  { tools, toolTrials }: { tools: ToolRegistryService; toolTrials: ToolTrials | null },
): Pick<ToolbeltStore, "list"> {
  const { env, userDataDir, tell, writeLog } = program;
  const toolbeltStore = new ToolbeltStore(
    env.MORVANE_MIVO_TOOLBELTS_FILE || join(userDataDir, "toolbelts.json"),
  );
  const installPromptQueue = createInstallPromptQueue({
    // Asked when needed, so switching the setting takes effect without a new queue.
    askOnInstall: () => toolbeltStore.askOnInstall(),
    notify: (names) => tell("toolbeltInstallPrompt", { tools: names }),
  });

  registerToolbeltIpc(program, {
    store: toolbeltStore,
    installPrompt: installPromptQueue,
    // A function, because the set of tools changes with each rebuild.
    installedToolNames: () => tools.current().names(),
  });

  const installedToolObserver = createToolObserver({
    store: toolbeltStore,
    queue: installPromptQueue,
    // Tools on trial are named to the observer separately, so that it can tell them from installed
    // ones. Without trials the list is empty.
    trialTools: () => toolTrials?.names() ?? [],
  });
  // The tools themselves are there all the same.
  tools.onRebuild((registry) =>
    attempt(writeLog, "new tools not noted", () => installedToolObserver(registry.names())),
  );
  return toolbeltStore;
}

function registerToolbeltIpc(
  { pages, tell }: Program,
  {
    store,
    installPrompt,
    installedToolNames,
  }: { store: ToolbeltStore; installPrompt: InstallPromptQueue; installedToolNames(): ReadonlySet<string> },
): void {
  // Joins the stored lists with the tools there are now. A tool that is missing stays in its place
  // with a reason, so it is back in order once it is installed again. With `a` and `b` in a list
  // and `a` alone installed, `unavailableCount` is 1.
  function snapshot(): ToolbeltSnapshot {
    const installed = installedToolNames();
    return {
      toolbelts: store.list().map((toolbelt) => {
        const isDefault = toolbelt.id === defaultToolbeltId;
        const rows = toolbelt.tools.map((name) => {
          const available = installed.has(name);
          const unavailableReason = available ? null : "This tool is not installed right now.";
          return { name, available, unavailableReason };
        });
        const unavailableCount = rows.filter(({ available }) => !available).length;
        // `tools` stands after the spread on purpose: the rows replace the plain names of the
        // stored toolbelt.
        return { ...toolbelt, isDefault, deletable: !isDefault, tools: rows, unavailableCount };
      }),
      askOnInstall: store.askOnInstall(),
      defaultToolbeltId,
      pendingInstallPrompt: installPrompt.pending(),
    };
  }
  // Runs one change and makes the reply. `run` has to do its work synchronously, since a promise
  // that rejects later would slip past the `catch`. A failure is answered with the present state
  // too, so the page can put its view right, but nothing is told to the pages.
  function change(run: () => void): ToolbeltReply {
    try {
      run();
    } catch (error) {
      // Errors of the store's own kind keep their code; anything else gets a general one.
      const code = error instanceof ToolbeltError ? error.code : "toolbelt-failed";
      return { ok: false, error: { code, message: errorText(error) }, ...snapshot() };
    }
    // Taken after the change, and used for both the message and the reply, so that they can't
    // differ.
    const changed = snapshot();
    tell("toolbeltsChanged", changed);
    return { ok: true, ...changed };
  }

  pages.handle("listToolbelts", snapshot);
  pages.handle("createToolbelt", (_, input) => {
    // The fields go on unchecked, as unknown values. What the store throws about them becomes the
    // error in the reply.
    const { name, tools: names } = recordOf(input);
    return change(() => store.create(name, names));
  });
  pages.handle("renameToolbelt", (_, input) => {
    const { id, name } = recordOf(input);
    return change(() => store.rename(id, name));
  });
  pages.handle("deleteToolbelt", (_, id) => change(() => store.remove(id)));
  pages.handle("addToolbeltTool", (_, input) => {
    const { id, tool } = recordOf(input);
    return change(() => store.addTool(id, tool));
  });
  pages.handle("removeToolbeltTool", (_, input) => {
    const { id, tool } = recordOf(input);
    return change(() => store.removeTool(id, tool));
  });
  pages.handle("reorderToolbeltTools", (_, input) => {
    const { id, tools: order } = recordOf(input);
    return change(() => store.reorder(id, order));
  });
  pages.handle("setToolbeltAskOnInstall", (_, asks) =>
    change(() => {
      // Thrown inside `change`, so it reaches the page as a reply. A text such as "false" is
      // refused and not taken for true.
      if (typeof asks !== "boolean") throw new Error("askOnInstall must be true or false");
      store.setAskOnInstall(asks);
      // Whoever turns the question off needn't answer the one still waiting, so it is settled
      // without any names.
      if (!asks) installPrompt.resolve();
    }),
  );
  // Anything but a list counts as no names, the same as when asking is turned off.
  pages.handle("resolveToolbeltInstallPrompt", (_, names) =>
    change(() => installPrompt.resolve(Array.isArray(names) ? names : undefined)),
  );
}
