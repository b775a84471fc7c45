/** What the console tells of the signed-in user. */
import { isRecord, parseJson, recordOf, textOf } from "../../../common/records.ts";
import type { CreditBalance } from "../../../common/settings/consoleAccount.ts";
import { type HttpFetch, pooledFetch, safeHeaders } from "../../core/http/httpPool.ts";
import { readText } from "../../core/http/responseBody.ts";
import { withoutTrailingSlashes } from "./consoleRequests.ts";

const requestTimeoutMs = 30_000;
const maxAnswerBytes = 4 * 1024 ** 2;

export interface ConsoleProfile {
  name?: string;
  email?: string;
  workspace?: string;
  workspaceId?: string;
}

export interface ConsoleQuestion {
  consoleUrl: string;
  managementToken: string;
  fetch?: HttpFetch;
}

export async function fetchAccountProfile(question: ConsoleQuestion): Promise<ConsoleProfile | null> {
  return accountProfileFromContext(await fetchAgentContext(question));
}

export async function fetchCredit(question: ConsoleQuestion): Promise<CreditBalance | null> {
  return creditBalanceFrom(await fetchAgentContext(question));
}

/** Null when the console can't be asked or gives no usable answer. */
export async function fetchAgentContext({
  consoleUrl,
  managementToken,
  fetch = pooledFetch,
}: ConsoleQuestion): Promise<unknown> {
  const base = withoutTrailingSlashes(consoleUrl);
  // Without an address or a token nothing is sent.
  if (!base || !managementToken) return null;
  try {
    const response = await fetch(`${base}/api/agent/context`, {
      headers: safeHeaders({ Authorization: `Bearer ${managementToken}`, Accept: "application/json" }),
      signal: AbortSignal.timeout(requestTimeoutMs),
    });
    const text = await readText(response, maxAnswerBytes);
    return response.ok ? (parseJson(text) ?? null) : null;
  } catch {
    // A lost network, the time limit and a refused token all look alike to the caller. read() in
    // createCloudAccount therefore meets any null by trying once more with a newer token, as long
    // as the same user is signed in.
    return null;
  }
}

/** Null for a profile that names nobody. */
export function accountProfileFromContext(context: unknown): ConsoleProfile | null {
  const reply = recordOf(context);
  // The person's fields may lie under account or at the top of the answer; the workspace is read
  // from the top in both cases.
  const account = isRecord(reply.account) ? reply.account : reply;
  const workspace = recordOf(reply.workspace);
  const found = {
    name: plain(account.name),
    email: plain(account.loginEmail),
    workspace: plain(account.orgName) || plain(workspace.name),
    workspaceId: plain(workspace.id),
  };
  // The name of a workspace alone isn't enough, but its id is.
  if (!found.name && !found.email && !found.workspaceId) return null;
  // Empty fields are left out rather than kept as "", so a caller can give defaults while taking
  // the profile apart.
  return Object.fromEntries(Object.entries(found).filter(([, value]) => value));
}

/** Consoles of different ages name the choice differently; the first that is there counts, whatever it holds. */
const modelImprovementNames = [
  "improveModels",
  "helpImproveModels",
  "modelImprovement",
  "improve_ai_models",
  "helpImproveAiModels",
];

export function privacyFromContext(context: unknown): { shareModelImprovement?: boolean } {
  const reply = recordOf(context);
  // The first of the two that is a record is used alone. If privacy is there without a choice,
  // settings isn't searched for one.
  const privacy = [reply.privacy, reply.settings].find(isRecord) ?? reply;
  // Only null and undefined are passed over, so a false counts as a choice.
  const choice = modelImprovementNames.map((name) => privacy[name]).find((value) => value != null);
  // An empty result means that nothing is known, and applyCloudPrivacy then leaves the user's
  // setting as it is.
  return typeof choice === "boolean" ? { shareModelImprovement: choice } : {};
}

export function creditFromContext(context: unknown): Omit<CreditBalance, "formatted"> | null {
  const balance = recordOf(context).balance;
  // A balance that is there shuts out the list form. In a list, the first record with usable cents
  // wins: [{}, { creditBalanceCents: 123_456 }] gives 1234.56.
  const candidates = balance ? [balance] : Array.isArray(context) ? context : [];
  for (const candidate of candidates.filter(isRecord)) {
    const cents = centsOf(candidate.creditBalanceCents);
    if (cents === null) continue;
    return { amount: cents / 100, currency: (plain(candidate.currency) || "usd").toUpperCase() };
  }
  return null;
}

export function formatCredit(credit: Omit<CreditBalance, "formatted"> | null): string {
  if (!credit) return "";
  const { amount, currency } = credit;
  try {
    // Throws a RangeError for a currency that isn't three letters long. CREDITS with an amount of
    // 1 thus becomes "CREDITS 1.00" below.
    return new Intl.NumberFormat("en-US", { style: "currency", currency }).format(amount);
  } catch {
    return `${currency} ${amount.toFixed(2)}`;
  }
}

export function creditBalanceFrom(context: unknown): CreditBalance | null {
  const credit = creditFromContext(context);
  return credit && { ...credit, formatted: formatCredit(credit) };
}

function centsOf(value: unknown): number | null {
  // Blank text has to be turned away here, because Number("") is 0 and would pass for an empty
  // account.
  if (typeof value !== "number" && (typeof value !== "string" || !value.trim())) return null;
  const cents = Number(value);
  return Number.isFinite(cents) ? cents : null;
}

function plain(value: unknown): string {
  // A record where text is expected counts as missing.
  return isRecord(value) ? "" : textOf(value).trim();
}
