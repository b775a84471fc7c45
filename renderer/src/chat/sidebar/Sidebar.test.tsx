// @vitest-environment happy-dom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import type { SessionListRow } from "../../../../common/sessions/sessionRecords.ts";
import { fakeMain } from "../../../../testing/fakeMain.ts";
import { PageApiProvider } from "../../../shared/state/pageApi.ts";
import { createChatRoot } from "../state/chatRoot.ts";
import type { ChatWindowState } from "../state/chatState.ts";
import { Sidebar } from "./Sidebar.tsx";

/**
 * The start is left empty, so these chats don't differ in age.
 */
const row = (id: string, title: string, projectPath: string | null = null) =>
  ({ id, title, started: "", projectPath }) as SessionListRow;

/**
 * Draws the whole sidebar with its search open. What the caller passes as state is spread last and
 * so wins over these defaults.
 */
async function drawn(sessions: SessionListRow[], state: Partial<ChatWindowState> = {}) {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const root = createChatRoot({ api: fakeMain({}).api, schedule: () => () => {} });
  root.store.set({ sessions, showSearch: true, ...state });
  const page = createRoot(document.body);
  await act(async () =>
    page.render(
      <PageApiProvider value={root.api}>
        <Sidebar root={root} />
      </PageApiProvider>,
    ),
  );
  return { root, page };
}

test("the keys choose among the chats that a search has found", async () => {
  const { root, page } = await drawn([row("a", "Prune the roses"), row("b", "Mow"), row("c", "Water roses")]);
  // Sends the key to whatever has the focus, as a keyboard would, so the test also follows where
  // the focus goes. The event must bubble to reach the handler on the sidebar.
  const press = (key: string) =>
    act(async () =>
      document.activeElement?.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true })),
    );
  // The search box took the focus when it appeared. With nothing typed, Enter must open no chat.
  await press("Enter");
  expect(root.store.get().shownSession).toBe(null);
  act(() => root.setQuery("roses"));
  // The first press leads from the field to "Prune the roses", the second to "Water roses"; "Mow"
  // isn't found and so is no stop.
  await press("ArrowDown");
  await press("ArrowDown");
  expect(document.activeElement?.textContent).toBe("Water roses");
  await press("ArrowUp");
  await press("ArrowUp");
  // Two steps up have led back to the field, where Enter opens the first chat found.
  await press("Enter");
  expect(root.store.get().shownSession).toBe("a");
  act(() => page.unmount());
});

test("a search also shows what stands in a folded group, and leaves the group folded", async () => {
  // The key of a project's group is its path, which is why the path folds it.
  const { root, page } = await drawn([row("s", "Prune the roses", "/garden")], {
    collapsedGroups: ["/garden"],
  });
  const isShown = () => document.body.textContent?.includes("Prune the roses");
  expect(isShown()).toBe(false);
  act(() => root.setQuery("roses"));
  expect(isShown()).toBe(true);
  act(() => root.setQuery(""));
  expect(isShown()).toBe(false);
  act(() => page.unmount());
});

test("of thousands of found chats those are drawn that the user comes near to, until all are", async () => {
  // Plays the user who scrolls near the end of the list. It does something only while an observer
  // is connected.
  let comeNear = () => {};
  vi.stubGlobal(
    "IntersectionObserver",
    class {
      constructor(hear: (entries: object[]) => void) {
        comeNear = () => hear([{ isIntersecting: true }]);
      }
      observe() {}
      disconnect() {
        comeNear = () => {};
      }
    },
  );
  // Two groups, of 30 and 100 chats: a limit that held for each group would draw 80 at first, not
  // 50.
  const chats = Array.from({ length: 130 }, (_, n) =>
    row(`s${n}`, `Roses ${n}`, n < 30 ? "/garden" : "/yard"),
  );
  const { root, page } = await drawn(chats);
  const count = () => document.querySelectorAll("li").length;
  act(() => root.setQuery("roses"));
  const counts = [count()];
  for (let times = 0; times < 3; times++) {
    act(() => comeNear());
    counts.push(count());
  }
  // Each approach adds 50 until all 130 are there. The marker at the end is then gone and its
  // observer disconnected, so the last call changes nothing.
  expect(counts).toEqual([50, 100, 130, 130]);
  // A new query begins at 50 again, however far the user had come with the one before.
  act(() => root.setQuery("rose"));
  expect(count()).toBe(50);
  act(() => page.unmount());
  vi.unstubAllGlobals();
});
