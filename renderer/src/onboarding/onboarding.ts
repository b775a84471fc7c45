/** The first start: what the user tells of themselves, and signing in. */
import type { PageApi } from "../../../common/pages/channels/pageChannels.ts";
import { errorText } from "../../../common/records.ts";
import { createSignIn, type SignIn } from "../../shared/account/signIn.ts";
import { createStore, type Store } from "../../shared/state/store.ts";

export const roleChoices = [
  ["engineer", "Engineering"],
  ["marketing", "Marketing"],
  ["manager", "Management"],
  ["other", "Something else"],
] as const;

export interface OnboardingState {
  /** Empty until one is chosen. */
  role: string;
  shareUsage: boolean;
  /** The user's phone may run tasks here. */
  usePhone: boolean;
  /** What is on this machine, in one line. */
  scanSummary: string;
  /** There was a key before the user came here. */
  configured: boolean;
  /** The answers are on their way; the window closes once they are kept. */
  finishing: boolean;
  /** Why they could not be kept. */
  error: string;
}

export interface Onboarding {
  store: Store<OnboardingState>;
  signIn: SignIn;
  start(): () => void;
  finish(): Promise<void>;
}

export function createOnboarding(api: PageApi): Onboarding {
  const signIn = createSignIn(api);
  const store = createStore<OnboardingState>({
    role: "",
    shareUsage: true,
    usePhone: false,
    scanSummary: "",
    configured: false,
    finishing: false,
    error: "",
  });
  return {
    store,
    signIn,
    start() {
      const end = signIn.follow();
      void (async () => {
        const { configured } = await api.getSettings();
        store.set({ configured });
        store.set({ scanSummary: (await api.systemScan()).summary });
      })().catch(() => {});
      return end;
    },
    async finish() {
      const { role, shareUsage, usePhone, finishing } = store.get();
      if (finishing) return;
      store.set({ finishing: true, error: "" });
      try {
        await api.completeOnboarding({ role, telemetryEnabled: shareUsage, remoteEnabled: usePhone });
      } catch (error) {
        store.set({ finishing: false, error: errorText(error) });
      }
    },
  };
}
