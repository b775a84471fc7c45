/** Whether a pull request may be merged, told by every reason against it. */
import { isRecord, parseJson, textOf, type UnknownRecord } from "../../../common/records.ts";
import { clipText } from "../../../common/text/text.ts";
import { records } from "./pullConversation.ts";

/** Whose approval counts. A change request counts from anybody. */
export const trustedReviewerAssociations = ["OWNER", "MEMBER", "COLLABORATOR"];
/**
 * These are compared with logins in lower case, so an entry with a capital letter would never
 * match.
 */
export const reviewBotLogins = ["claude", "claude[bot]"];

/**
 * `merge` is true just when `blockers` is empty, and whoever adds a blocker later must clear it as
 * well, as mergePull does. Each blocker is a finished phrase that the report prints behind a
 * bullet.
 */
export interface MergeVerdict {
  merge: boolean;
  blockers: string[];
}

type CheckBucket = "pass" | "fail" | "pending" | "skip" | "unknown";

/**
 * Used for a check whose bucket says nothing known. The states are in upper case because
 * checkBucket compares them so, and none stands in two lists, so the order of the search doesn't
 * matter.
 */
const bucketsOfStates: Record<Exclude<CheckBucket, "unknown">, string[]> = {
  pass: ["SUCCESS", "NEUTRAL", "COMPLETED"],
  fail: ["FAILURE", "ERROR", "TIMED_OUT", "ACTION_REQUIRED", "STARTUP_FAILURE"],
  pending: ["PENDING", "QUEUED", "IN_PROGRESS", "WAITING", "REQUESTED", "EXPECTED"],
  skip: ["SKIPPED", "CANCELLED", "STALE"],
};
const bucketNames = ["pass", "fail", "pending", "skip"] as const;

/** The checks that `gh pr checks --json` told of; null when it didn't. */
export function listedChecks({ out, stdout }: { out: string; stdout: string }): UnknownRecord[] | null {
  // An empty list is an answer and blocks nothing, while null means that nothing is known and
  // makes mergePull refuse. The two must not be mixed up.
  const listed = parseJson(stdout);
  if (Array.isArray(listed)) return records(listed);
  // Only where there is no list: a check may have any name.
  return /no checks reported/i.test(out) ? [] : null;
}

/**
 * The bucket from `gh` goes first, and the state is only asked when that is missing or unfamiliar.
 * So { bucket: "skipping" } is "skip", { state: "EXPECTED" } is "pending", and { state: "NEW" } is
 * "unknown", which blocks a merge just as a failure does.
 */
export function checkBucket(check: UnknownRecord): CheckBucket {
  const bucket = textOf(check.bucket).toLowerCase();
  if (bucket === "pass" || bucket === "fail" || bucket === "pending") return bucket;
  if (bucket === "skipping" || bucket === "cancel") return "skip";
  const state = upper(check.state);
  return bucketNames.find((name) => bucketsOfStates[name].includes(state)) ?? "unknown";
}

/** What the latest review of each person comes to; with a head commit, only reviews of that one count. */
export function latestReviewVerdict(reviews: unknown, head = ""): "CHANGES_REQUESTED" | "APPROVED" | "" {
  const latest = new Map<string, { state: string; at: string }>();
  for (const review of records(reviews)) {
    const login = (isRecord(review.author) ? textOf(review.author.login) : "").toLowerCase();
    const state = upper(review.state);
    if (!login || (state !== "APPROVED" && state !== "CHANGES_REQUESTED")) continue;
    // With a head given, a review that doesn't tell its commit is passed over as well, whether it
    // approves or asks for changes.
    if (head && (!isRecord(review.commit) || review.commit.oid !== head)) continue;
    const isTrusted =
      trustedReviewerAssociations.includes(upper(review.authorAssociation)) ||
      reviewBotLogins.includes(login);
    // Skipped before it is stored, so that an approval that doesn't count can't replace an earlier
    // change request by the same person.
    if (state === "APPROVED" && !isTrusted) continue;
    const at = textOf(review.submittedAt);
    // GitHub's timestamps sort as plain text. At equal times the later entry in the list wins, and
    // a review without a time never replaces one that has it.
    if (at >= (latest.get(login)?.at ?? "")) latest.set(login, { state, at });
  }
  const states = [...latest.values()].map(({ state }) => state);
  // One open change request outweighs any number of approvals by others.
  if (states.includes("CHANGES_REQUESTED")) return "CHANGES_REQUESTED";
  return states.includes("APPROVED") ? "APPROVED" : "";
}

/**
 * Each helper answers with an empty string when it has no objection, and the filter drops those.
 * The order here is the order in the report. Skipped checks raise no blocker, and neither does an
 * empty list of checks.
 */
export function mergeVerdict(pull: UnknownRecord, checks: readonly UnknownRecord[]): MergeVerdict {
  const blockers = [
    stateBlocker(upper(pull.state)),
    pull.isDraft ? "it is a draft — mark it ready for review first" : "",
    mergeableBlocker(upper(pull.mergeable)),
    freshnessBlocker(upper(pull.mergeStateStatus)),
    reviewBlocker(pull),
    checksBlocker(checks, "fail", "failing check(s)"),
    checksBlocker(checks, "pending", "check(s) still running"),
    checksBlocker(checks, "unknown", "check(s) in an unrecognised state"),
  ].filter(Boolean);
  return { merge: blockers.length === 0, blockers };
}

/**
 * A state that is missing blocks as well: only a plain OPEN lets the merge go on. The two helpers
 * below treat missing values the same way.
 */
function stateBlocker(state: string): string {
  if (state === "OPEN") return "";
  if (state === "MERGED") return "it is already merged";
  return state ? `it is ${state.toLowerCase()}` : "GitHub did not report whether it is open";
}

function mergeableBlocker(mergeable: string): string {
  if (mergeable === "MERGEABLE") return "";
  if (mergeable === "CONFLICTING") return "it conflicts with its base branch";
  return mergeable === "UNKNOWN"
    ? "GitHub has not finished checking whether it merges cleanly"
    : "GitHub did not report whether it merges cleanly";
}

/**
 * Answers only whether the branch is behind. DIRTY or BLOCKED pass here because they speak of
 * other obstacles; conflicts, reviews and checks have their own blockers, and GitHub can still
 * refuse the merge itself.
 */
function freshnessBlocker(status: string): string {
  if (["DIRTY", "BLOCKED", "UNSTABLE", "HAS_HOOKS", "CLEAN"].includes(status)) return "";
  if (status === "BEHIND") return "its branch is behind the base branch";
  return status === "UNKNOWN"
    ? "GitHub has not finished checking whether its branch is up to date"
    : "GitHub did not report whether its branch is up to date";
}

function reviewBlocker({ headRefOid, reviewDecision, reviews }: UnknownRecord): string {
  const head = textOf(headRefOid);
  const decided = upper(reviewDecision);
  const given = latestReviewVerdict(reviews, head);
  // An approval of an older head says nothing of what would be merged.
  const decision = head && decided !== "CHANGES_REQUESTED" ? given : decided || given;
  if (decision === "CHANGES_REQUESTED") return "a reviewer requested changes";
  return decision === "APPROVED" ? "" : "no approving review";
}

/**
 * Two failing checks named "a" and "b" give "2 failing check(s): a, b"; none gives an empty
 * string, which mergeVerdict drops.
 */
function checksBlocker(checks: readonly UnknownRecord[], bucket: CheckBucket, what: string): string {
  const names = checks
    .filter((check) => checkBucket(check) === bucket)
    .map(({ name }) => clipText(name, 80) || "(unnamed)");
  return names.length > 0 ? `${names.length} ${what}: ${names.join(", ")}` : "";
}

function upper(value: unknown): string {
  return textOf(value).toUpperCase();
}
