/** Whether the user belongs to the makers, who see some things before everybody else. */
import { isRecord, textOf } from "../../../common/records.ts";
import type { Audience } from "../../core/model/modelRegistry.ts";

/** The domains of the makers' own e-mail addresses. */
const internalEmailDomains: readonly string[] = ["morvane.example"];

export function audienceOf(account: unknown): Audience {
  const email = textOf(isRecord(account) ? account.email : "")
    .trim()
    .toLowerCase();
  const at = email.lastIndexOf("@");
  return at > 0 && internalEmailDomains.includes(email.slice(at + 1)) ? "internal" : "public";
}

/** "public" when the account can't be read. */
export function accountAudience(account: () => unknown): Audience {
  try {
    return audienceOf(account());
  } catch {
    return "public";
  }
}

export function audienceAllows(viewer: Audience, item: unknown): boolean {
  return normalizeAudience(item) === "public" || viewer === "internal";
}

export function normalizeAudience(value: unknown): Audience {
  return textOf(value).trim().toLowerCase() === "internal" ? "internal" : "public";
}
