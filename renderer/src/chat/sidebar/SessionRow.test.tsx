// @vitest-environment happy-dom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import type { SessionListRow } from "../../../../common/sessions/sessionRecords.ts";
import { fakeMain } from "../../../../testing/fakeMain.ts";
import { createChatRoot } from "../state/chatRoot.ts";
import { SessionRow } from "./SessionRow.tsx";

test("Enter ends the renaming of a chat, and doesn't press its row besides", async () => {
  // React looks for this flag before it accepts act() without a warning.
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const main = fakeMain({});
  // This schedule drops what it is given, so nothing that the root puts off runs during the test.
  const root = createChatRoot({ api: main.api, schedule: () => () => {} });
  const row = { id: "s", title: "Prune the roses" } as SessionListRow;
  // The root must know of a renaming, or leaving the field would have nothing to commit.
  root.startRename(row);
  const page = createRoot(document.body);
  await act(async () =>
    page.render(
      <SessionRow root={root} row={row} status="idle" isShown={false} snippet="" editing="Roses" />,
    ),
  );
  // Without "cancelable", preventDefault() would do nothing and defaultPrevented would stay false.
  const enter = new KeyboardEvent("keydown", { key: "Enter", bubbles: true, cancelable: true });
  await act(async () => void document.querySelector("input")?.dispatchEvent(enter));
  expect(enter.defaultPrevented).toBe(true);
  // One call only, though both Enter and the blur are involved. The title comes from the root's
  // state, not from the "Roses" that is merely drawn here.
  expect(main.called("renameSession")).toEqual([["s", "Prune the roses"]]);
  act(() => page.unmount());
});
