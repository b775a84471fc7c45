/** What the foot of the sidebar knows and does: the credit, and logging out. */
import { makerEndpoints } from "../../../../common/makerEndpoints.ts";
import { logOutQuestion } from "../../../shared/account/signIn.ts";
import type { Drafts } from "./drafts.ts";
import type { Navigation } from "./navigation.ts";
import type { RootContext } from "./rootContext.ts";

const billingUrl = `${makerEndpoints.console}/settings/billing`;

export interface AccountActions {
  toggleProfileMenu(open: boolean): void;
  openBilling(): void;
  logOut(): Promise<void>;
  /** Another account has other credit. */
  followAccount(): () => void;
}

export function createAccountActions(
  { api, store, ask }: RootContext,
  navigation: Pick<Navigation, "goHome">,
  { changeDraft }: Pick<Drafts, "changeDraft">,
): AccountActions {
  // Numbers the readings, so that an answer can tell whether it is still the latest.
  let asked = 0;

  async function readCredit(): Promise<void> {
    const turn = ++asked;
    // A failed reading gives null, which differs from the undefined that followAccount sets before
    // anything is known.
    const credit = await api.getCredit().catch(() => null);
    // With readings 1 and 2 under way, the answer to 1 is dropped, even if it comes last.
    if (turn === asked) store.set({ credit });
  }

  return {
    toggleProfileMenu(showProfileMenu) {
      store.set({ showProfileMenu });
      if (showProfileMenu) void readCredit();
    },
    openBilling: () => void api.openExternal(billingUrl).catch(() => {}),
    async logOut() {
      if (!(await ask(logOutQuestion))) return;
      const settings = await api.logout().catch(() => null);
      // The store's settings stay as they were, and the user stays where they are.
      if (!settings) return changeDraft({ error: "Couldn't log out — try again." });
      store.set({ settings });
      navigation.goHome();
    },
    followAccount: () =>
      api.onSettingsChanged(() => {
        // Voids a reading for the former account, also when the menu is closed and no new reading
        // follows.
        asked++;
        store.set({ credit: undefined });
        if (store.get().showProfileMenu) void readCredit();
      }),
  };
}
