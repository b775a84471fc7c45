// @vitest-environment happy-dom
import { act, useReducer } from "react";
import { createRoot } from "react-dom/client";
import { beforeEach, expect, test, vi } from "vitest";
import type { RenderErrorReport } from "../../../common/pages/pageRecords.ts";
import { RenderErrorBoundary } from "./RenderErrorBoundary.tsx";

let reports: RenderErrorReport[];
/**
 * Shared by the tests and `Page`: a test sets `failure`, then calls `draw` to have the component
 * drawn again.
 */
const page = { failure: null as unknown, draw: () => {} };

/** Fails to draw once it has a failure. */
function Page() {
  // The reducer's dispatch changes the count at every call, which makes React draw the component
  // anew.
  page.draw = useReducer((count: number) => count + 1, 0)[1];
  if (page.failure) throw page.failure;
  return <p>fine</p>;
}

beforeEach(() => {
  reports = [];
  page.failure = null;
  // Stands in for the bridge and collects the reports. It is async because the caller puts a
  // `catch` on the result.
  const mivo = { reportRenderError: async (report: RenderErrorReport) => void reports.push(report) };
  // The flag tells React that updates are wrapped in `act`, which keeps it from warning.
  Object.assign(globalThis, { mivo, IS_REACT_ACT_ENVIRONMENT: true });
  document.body.innerHTML = '<div id="root"></div>';
});

/** The page shell as a new page load gets it. */
async function loadShell() {
  // `mounted` and `failed` live in the module, so without a reset one test's failure would silence
  // the next one's.
  vi.resetModules();
  return await import("./pageShell.tsx");
}

const alertText = () => document.querySelector('[role="alert"]')?.textContent;

test("a page that can't start says so once, to the user and to the main process", async () => {
  // Without a root `mountPage` throws and catches its own error, and the screen has to go into the
  // body.
  document.body.innerHTML = "";
  const { mountPage, reportStartupError } = await loadShell();
  mountPage("mini", () => null);
  // Comes after the first failure has been taken, so it must add no report and leave the screen
  // alone.
  reportStartupError(new Error("a second one"));
  const message = "Mivo could not find the #root element for the mini window.";
  expect(reports).toEqual([{ name: "Error", message, stack: expect.any(String), surface: "bootstrap" }]);
  expect(alertText()).toContain(`Error: ${message}`);
  expect(document.querySelector("#bootstrap-error #bootstrap-error-reload")?.textContent).toBe(
    "Reload this window",
  );
});

test("a start-up failure is shown where there is no bridge and the failure says nothing", async () => {
  // Reporting now throws inside `reportRenderError`, which swallows it; the screen must come all
  // the same.
  Object.assign(globalThis, { mivo: undefined });
  const { reportStartupError } = await loadShell();
  // An object without a prototype has no message and no `toString`, so the fallback text is what
  // remains.
  reportStartupError(Object.create(null));
  expect(alertText()).toContain("No details are known.");
});

test("a page that stands is replaced only by a failure to draw, under its own name", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const { mountPage, reportStartupError } = await loadShell();
  await act(async () => mountPage("chat", Page));
  // The page is mounted by now, so this is dropped: the text stays "fine" and nothing is reported.
  reportStartupError(new Error("outside drawing"));
  expect([document.body.textContent, reports]).toEqual(["fine", []]);

  // Thrown at the next drawing, this reaches the boundary, which reports it as "chat" and not as
  // "bootstrap".
  page.failure = new TypeError("no list");
  await act(async () => page.draw());
  expect(alertText()).toContain("TypeError: no list");
  expect(reports).toMatchObject([{ name: "TypeError", message: "no list", surface: "chat" }]);
});

test("the button of a failed part runs what its owner gave it", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const onReload = vi.fn();
  // A thrown string is reported as an `Error` with that text; with no surface given, the name is
  // "window".
  page.failure = "text";
  await act(async () =>
    createRoot(document.getElementById("root") as HTMLElement).render(
      <RenderErrorBoundary onReload={onReload}>
        <Page />
      </RenderErrorBoundary>,
    ),
  );
  expect(reports).toMatchObject([{ name: "Error", message: "text", surface: "window" }]);
  document.querySelector<HTMLElement>('[data-testid="render-error-reload"]')?.click();
  expect(onReload).toHaveBeenCalledOnce();
});
