/** The user's hooks: what starts the agent by itself on this device. */
import { useEffect, useMemo } from "react";
import { usePageApi } from "../../../shared/state/pageApi.ts";
import { useStore } from "../../../shared/state/store.ts";
import { HookDeleteDialog } from "./HookDeleteDialog.tsx";
import { HookDetailPage } from "./HookDetailPage.tsx";
import { HookEditor } from "./HookEditor.tsx";
import { HookList } from "./HookList.tsx";
import { createHooksPanel } from "./model/hooksPanel.ts";

export interface HooksPanelProps {
  /** It stands among the finds of a search, and not on its own page. */
  isHit: boolean;
  search: string;
  /** The one that is open at first, or empty. */
  hookId: string;
  /** A yes/no question. */
  ask(question: string): Promise<boolean>;
  onShowActivity(hookId: string): void;
}

export function HooksPanel({ isHit, search, hookId, ask, onShowActivity }: HooksPanelProps) {
  const api = usePageApi();
  const panel = useMemo(() => createHooksPanel(api, ask), [api, ask]);
  useEffect(() => panel.start(), [panel]);
  useEffect(() => {
    if (hookId) void panel.open(hookId);
  }, [panel, hookId]);
  useEffect(() => {
    // What is searched for stands in the list.
    if (search && panel.store.get().view === "detail") panel.showList();
  }, [panel, search]);
  const { view, deletion } = useStore(panel.store, (state) => ({
    view: state.view,
    deletion: state.deletion,
  }));
  return (
    <>
      {view === "list" && <HookList panel={panel} search={search} isHit={isHit} />}
      {view === "detail" && <HookDetailPage panel={panel} onShowActivity={onShowActivity} />}
      {(view === "create" || view === "edit") && <HookEditor panel={panel} isNew={view === "create"} />}
      {deletion && <HookDeleteDialog panel={panel} disposition={deletion.disposition} />}
    </>
  );
}
