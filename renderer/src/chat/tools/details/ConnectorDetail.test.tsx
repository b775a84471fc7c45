// @vitest-environment happy-dom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ConnectorListEntry } from "../../../../../common/connectors/connectorListEntry.ts";
import { fakeMain } from "../../../../../testing/fakeMain.ts";
import { PageApiProvider } from "../../../../shared/state/pageApi.ts";
import { ConnectorDetail } from "./ConnectorDetail.tsx";

/**
 * Both tests share these mocks and nothing resets them in between, so each test asserts on a
 * different one.
 */
const actions = {
  onBack: vi.fn(),
  onSignIn: vi.fn(),
  onAsk: vi.fn(),
  onSetClient: vi.fn(),
  onSetConfig: vi.fn(),
  overrideBusy: false,
  onOverride: vi.fn(),
};
const connector: ConnectorListEntry = {
  id: "shop",
  title: "Shop",
  kind: "mcp",
  summary: "Sells things",
  effectiveTrust: "publisher",
  readiness: "untried",
  available: true,
  availabilityReason: null,
  runnableHere: true,
  routable: true,
};
/**
 * `secureStorage` has to be true here, as the client form refuses to save without it.
 */
const auth = { status: "disconnected", error: null, secureStorage: true, hasClient: false } as const;

let page: ReturnType<typeof createRoot>;
// React wants this flag set before `act` is used, and each test gets a fresh element and root.
beforeEach(() => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  document.body.innerHTML = "<main></main>";
  page = createRoot(document.querySelector("main") as HTMLElement);
});
// Unmounting lets effects clean up before the next test replaces the body.
afterEach(() => act(() => page.unmount()));

const { api } = fakeMain({});
/**
 * Drawing again renders into the same root, so the component keeps its state, as it does when a
 * new list arrives. Both tests rely on that.
 */
const draw = (fields: Partial<ConnectorListEntry>) =>
  act(() =>
    page.render(
      <PageApiProvider value={api}>
        <ConnectorDetail connector={{ ...connector, ...fields }} busy={false} {...actions} />
      </PageApiProvider>,
    ),
  );
const button = (text: string) =>
  [...document.querySelectorAll("button")].find(({ textContent }) => textContent?.trim() === text);
const press = (text: string) => act(() => button(text)?.click());
/**
 * React tracks an input's value through a property on the element itself. Calling the prototype's
 * setter goes past that, so the event that follows counts as a real change and `onChange` runs.
 */
function type(label: string, text: string): void {
  const box = document.querySelector<HTMLInputElement>(`[aria-label="${label}"]`);
  const { set } = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value") ?? {};
  act(() => {
    set?.call(box, text);
    box?.dispatchEvent(new Event("input", { bubbles: true }));
  });
}

test("a client of the user's own is asked for first, and never shown again", () => {
  draw({ auth: { ...auth, clientRegistration: "manual" } });
  expect(button("Connect")?.disabled).toBe(true);
  // Spaces alone trim to nothing, so this is no client ID.
  type("Shop client ID", "  ");
  expect(button("Save app credentials")?.disabled).toBe(true);
  type("Shop client ID", " my-id ");
  type("Shop client secret", "my-secret");
  press("Save app credentials");
  expect(actions.onSetClient).toHaveBeenCalledWith("shop", "my-id", "my-secret");
  draw({ auth: { ...auth, hasClient: true, clientRegistration: "manual" } });
  expect(button("Connect")?.disabled).toBe(false);
  // The form opens again with both boxes empty, as saving cleared what was typed.
  press("Replace");
  expect([...document.querySelectorAll("input")].map(({ value }) => value)).toEqual(["", ""]);
});

test("values are saved once they differ, and a new list leaves what is being typed", () => {
  // A function, so that each draw gets a new object with equal content.
  const config = () => ({ fields: [{ key: "REGION", label: "Region" }], values: { REGION: "north" } });
  draw({ config: config() });
  expect(button("Save and reconnect")?.disabled).toBe(true);
  type("Shop Region", "south");
  // An equal list arrives in the middle of typing; "south" must survive it to be saved below.
  draw({ config: config() });
  press("Save and reconnect");
  expect(actions.onSetConfig).toHaveBeenCalledWith("shop", { REGION: "south" });
  // Back at the saved value there is nothing to save, although "south" was handed on before: the
  // `config` prop still says "north".
  type("Shop Region", "north");
  expect(button("Save and reconnect")?.disabled).toBe(true);
});
