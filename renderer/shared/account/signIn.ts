/** Signing in at the maker's console, as a page sees it. */
import type { PageApi } from "../../../common/pages/channels/pageChannels.ts";
import { createStore, type Store } from "../state/store.ts";

export interface SignInState {
  /** "connected" once the user has signed in from here. */
  loginState: "idle" | "starting" | "pending" | "connected" | "error";
  /** Why it failed. */
  message: string;
  /** What the user compares with the console's page, while it is pending. */
  code: string;
  /** Where that page is. */
  address: string;
  handoffDelayMs: number;
  startedAt: number;
}

export interface SignIn {
  store: Store<SignInState>;
  connect(): void;
  cancel(): void;
  follow(): () => void;
}

export const logOutQuestion =
  "Log out of Morvane? This disconnects your account and clears the stored key on this device.";

const atRest: SignInState = {
  loginState: "idle",
  message: "",
  code: "",
  address: "",
  handoffDelayMs: 0,
  startedAt: 0,
};
const failure = "Sign-in failed. Please try again.";

export function createSignIn(api: PageApi, now: () => number = Date.now): SignIn {
  const store = createStore(atRest);
  const end = (loginState: SignInState["loginState"], message = "") =>
    store.set({ ...atRest, loginState, message });
  return {
    store,
    connect() {
      end("starting");
      void api.login().catch(() => end("error", failure));
    },
    cancel() {
      end("idle");
      void api.cancelLogin().catch(() => {});
    },
    follow() {
      const ends = [
        api.onLoginPending(({ userCode, verificationUri, handoffDelayMs }) =>
          store.set({
            loginState: "pending",
            code: userCode,
            address: verificationUri,
            handoffDelayMs,
            startedAt: now(),
          }),
        ),
        api.onLoginDone((outcome) => {
          if (outcome.ok) end("connected");
          else if (outcome.code === "cancelled") end("idle");
          else end("error", outcome.message || failure);
        }),
      ];
      return () => {
        for (const stop of ends) stop();
      };
    },
  };
}
