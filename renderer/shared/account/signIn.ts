/** Signing in at the maker's console, as a page sees it. */
import type { PageApi } from "../../../common/pages/channels/pageChannels.ts";
import { createStore, type Store } from "../state/store.ts";

export interface SignInState {
  step: "idle" | "starting" | "pending" | "error";
  /** What the user compares with the console's page, while it is pending. */
  code: string;
  handoffDelayMs: number;
  startedAt: number;
}

export interface SignIn {
  store: Store<SignInState>;
  connect(): void;
  cancel(): void;
  follow(): () => void;
}

const atRest: SignInState = { step: "idle", code: "", handoffDelayMs: 0, startedAt: 0 };

export function createSignIn(api: PageApi, now: () => number = Date.now): SignIn {
  const store = createStore(atRest);
  const end = (step: SignInState["step"]) => store.set({ ...atRest, step });
  return {
    store,
    connect() {
      end("starting");
      void api.login().catch(() => end("error"));
    },
    cancel() {
      end("idle");
      void api.cancelLogin().catch(() => {});
    },
    follow() {
      const ends = [
        api.onLoginPending(({ userCode, handoffDelayMs }) =>
          store.set({ step: "pending", code: userCode, handoffDelayMs, startedAt: now() }),
        ),
        api.onLoginDone((outcome) => end(outcome.ok || outcome.code === "cancelled" ? "idle" : "error")),
      ];
      return () => {
        for (const stop of ends) stop();
      };
    },
  };
}
