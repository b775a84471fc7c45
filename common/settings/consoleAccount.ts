/** What pages hear of the account at the maker's console. */
import type { SettingsSnapshot } from "./settingsSnapshot.ts";

export interface CreditBalance {
  /** In units of the currency, not in cents. */
  amount: number;
  /** Such as "USD". */
  currency: string;
  /** The amount as it is shown. */
  formatted: string;
}

/** How an attempt to sign in ended. */
export type SignInOutcome =
  | { ok: true; settings: SettingsSnapshot }
  /** "cancelled" when the user ended it. */
  | { ok: false; code: string; message: string };
