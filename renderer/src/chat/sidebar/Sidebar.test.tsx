// @vitest-environment happy-dom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import type { SessionListRow } from "../../../../common/sessions/sessionRecords.ts";
import { fakeMain } from "../../../../testing/fakeMain.ts";
import { PageApiProvider } from "../../../shared/state/pageApi.ts";
import { createChatRoot } from "../state/chatRoot.ts";
import { Sidebar } from "./Sidebar.tsx";

test("a search also shows what stands in a folded group, and leaves the group folded", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const root = createChatRoot({ api: fakeMain({}).api, schedule: () => () => {} });
  const chat = { id: "s", title: "Prune the roses", started: "", projectPath: "/garden" } as SessionListRow;
  root.store.set({ sessions: [chat], collapsedGroups: ["/garden"], showSearch: true });
  const page = createRoot(document.body);
  await act(async () =>
    page.render(
      <PageApiProvider value={root.api}>
        <Sidebar root={root} />
      </PageApiProvider>,
    ),
  );
  const isShown = () => document.body.textContent?.includes("Prune the roses");
  expect(isShown()).toBe(false);
  act(() => root.setQuery("roses"));
  expect(isShown()).toBe(true);
  act(() => root.setQuery(""));
  expect(isShown()).toBe(false);
  act(() => page.unmount());
});
