/** What the makers' services have gathered, read with the developer's own AWS account; nothing there is changed. */
import { mkdtemp, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { DataFinding, GlobalDevDataReport, UsageRollups } from "../../../common/devData.ts";
import { isRecord, parseJson, recordOf, textOf, type UnknownRecord } from "../../../common/records.ts";
import type { AwsReader } from "../../../common/tools/services.ts";
import { runAwsRead } from "../../core/process/awsRead.ts";
import { isAwsProfileName } from "../../core/settings/settingValues.ts";
import { finite } from "./counting.ts";
import { noScan, summarizeFeedbackTable, summarizeReputationTable, type TableScan } from "./globalTables.ts";

/**
 * Commands are matched by their first two words, so a new read has to be added here before the
 * check passed to the reader accepts it.
 */
const readCommands = new Set([
  "sts get-caller-identity",
  "dynamodb list-tables",
  "dynamodb scan",
  "s3api list-buckets",
  "s3api list-objects-v2",
  "s3api get-object",
]);
/**
 * Each rollup takes a download of its own, so this bounds the requests made for one report.
 */
const maxRollups = 14;

/**
 * Failures travel as values and aren't thrown, so one unreadable part leaves the others in the
 * report and its error text can become a finding.
 */
type Answer<Value> = { ok: true; value: Value } | { ok: false; error: string };
/** Null for what wasn't asked for, as something before it failed. */
type Part<Value> = Answer<Value> | null;

export interface GlobalDataOptions {
  profile: string;
  region: string;
  now: number;
  home: string;
  /**
   * Tests pass a stub here; left out, the reader is runAwsRead.
   */
  readAws?: AwsReader;
}

/**
 * The profile names are listed in any case, so that a developer without a profile has something to
 * choose from. The identity call then decides whether anything more is asked: only when it
 * succeeds are the tables listed, and the two scans and the rollups read side by side. Failed
 * parts are kept as answers for buildGlobalDevData to judge.
 */
export async function readGlobalDevData({
  profile,
  region,
  now,
  home,
  readAws = runAwsRead,
}: GlobalDataOptions): Promise<GlobalDevDataReport> {
  const devDataAwsRead = async (...args: string[]): Promise<Answer<Record<string, unknown>>> => {
    // The check goes along with each command, so what may run is settled in one place for all
    // parts.
    const answer = await readAws(args, { profile, region }, devDataIsRead);
    return answer.ok ? { ok: true, value: recordOf(answer.value) } : answer;
  };

  // A failed table listing is handed back as this part's own failure, so both scans report the
  // same cause without asking again.
  async function scanDevTable(tables: Answer<string[]>, kind: string, most: number, ...filter: string[]) {
    if (!tables.ok) return tables;
    // Table names are known only by their ending: for the kind "feedback", "dev-feedback" matches
    // and plain "feedback" doesn't. The first match is taken.
    const table = tables.value.find((name) => name.endsWith(`-${kind}`));
    if (!table) return missing(`${kind} table`, tables.value.length, "tables");
    const answer = await devDataAwsRead(
      "dynamodb",
      "scan",
      "--table-name",
      table,
      "--max-items",
      `${most}`,
      ...filter,
    );
    if (!answer.ok) return answer;
    const { Items, NextToken } = answer.value;
    const items = Array.isArray(Items) ? Items.filter(isRecord) : [];
    // The AWS client prints a NextToken when --max-items stopped it early, so its presence means
    // the rows are only part of the table.
    return { ok: true, value: { table, items, truncated: typeof NextToken === "string" } } as const;
  }

  async function readUsageRollups(): Promise<Answer<UsageRollups>> {
    const listed = await devDataAwsRead("s3api", "list-buckets");
    if (!listed.ok) return listed;
    const buckets = namesOf(listed.value.Buckets, "Name");
    // The bucket's name has to end in exactly twelve digits after "-usage-raw-", the length of an
    // AWS account number.
    const bucket = buckets.find((name) => /-usage-raw-\d{12}$/.test(name));
    if (!bucket) return missing("usage raw bucket", buckets.length, "buckets");
    const under = ["--bucket", bucket, "--prefix", "rollups/", "--max-items", "400"];
    const objects = await devDataAwsRead("s3api", "list-objects-v2", ...under);
    if (!objects.ok) return objects;
    const keys = namesOf(objects.value.Contents, "Key").filter((key) => key.endsWith(".json"));
    // Reversed text order puts the latest first where the keys carry sortable dates, so the slice
    // below keeps the newest.
    keys.sort().reverse();
    // get-object writes the object into a file instead of printing it, hence a temporary folder.
    const folder = await mkdtemp(join(tmpdir(), "mivo-dev-rollup-"));
    try {
      const file = join(folder, "north_star.json");
      const records: unknown[] = [];
      // One download at a time, since they share a single file and each overwrites the one before.
      for (const key of keys.slice(0, maxRollups)) {
        const got = await devDataAwsRead("s3api", "get-object", "--bucket", bucket, "--key", key, file);
        // A rollup that can't be fetched is left out, and the remaining ones are still read.
        if (got.ok) records.push(parseJson(await readFile(file, "utf8").catch(() => "")));
      }
      // objects counts all the listed JSON keys, while rows come only from those downloaded: 40
      // keys give objects 40 and at most 14 rows.
      return { ok: true, value: { bucket, objects: keys.length, rows: rollupRows(records) } };
    } finally {
      // The folder goes even when reading throws.
      await rm(folder, { recursive: true, force: true });
    }
  }

  // This reads account, which is declared further down, so it may be called only once the identity
  // is known. Both callers run after that point.
  const missing = (what: string, listed: number, kind: string) =>
    ({
      ok: false,
      error: `No ${what} in account ${account || "(unknown)"} (${listed} ${kind} listed). Wrong profile, or the stack is not deployed here.`,
    }) as const;

  const profiles = await listAwsProfiles(home);
  const asked = { now, profile, region, profiles };
  // An empty profile runs no command at all; identity is then null, which later reads as not
  // attempted.
  const identity = profile ? await devDataAwsRead("sts", "get-caller-identity") : null;
  const account = identity?.ok ? textOf(identity.value.Account) : "";
  if (!identity?.ok) {
    // Null marks the parts as never asked for, which the findings tell apart from parts that
    // failed.
    return buildGlobalDevData(asked, { identity, feedback: null, reputation: null, rollups: null });
  }
  const listed = await devDataAwsRead("dynamodb", "list-tables");
  const names = listed.ok ? listed.value.TableNames : [];
  const tables: Answer<string[]> = listed.ok
    ? { ok: true, value: (Array.isArray(names) ? names : []).map(textOf) }
    : listed;
  // Archived reports are filtered by the service, which saves sending them; summarizeFeedbackTable
  // drops them once more.
  const unarchived = ["--filter-expression", "attribute_not_exists(archivedAt)"];
  const [feedback, reputation, rollups] = await Promise.all([
    scanDevTable(tables, "feedback", 100, ...unarchived),
    scanDevTable(tables, "reputation", 1000),
    readUsageRollups(),
  ]);
  return buildGlobalDevData(asked, { identity, feedback, reputation, rollups });
}

/**
 * The raw outcomes are kept beside the report because its summaries look alike for a failed read
 * and an empty table.
 */
interface Answers {
  identity: Part<UnknownRecord>;
  feedback: Part<TableScan>;
  reputation: Part<TableScan>;
  rollups: Part<UsageRollups>;
}

/**
 * Parts without a value are summed from empty data, so the report has the same shape however much
 * was read. The findings are added last, as they need both the finished sums and the answers
 * behind them.
 */
function buildGlobalDevData(
  asked: Pick<GlobalDevDataReport, "now" | "profile" | "region" | "profiles">,
  answers: Answers,
): GlobalDevDataReport {
  const { identity, feedback, reputation, rollups } = answers;
  const { Account, Arn } = identity?.ok ? identity.value : {};
  const report = {
    ...asked,
    account: textOf(Account) || null,
    identityArn: textOf(Arn) || null,
    feedback: summarizeFeedbackTable(feedback?.ok ? feedback.value : noScan),
    reputation: summarizeReputationTable(reputation?.ok ? reputation.value : noScan),
    rollups: rollups?.ok ? rollups.value : { bucket: null, objects: 0, rows: [] },
  };
  return { ...report, health: globalDevDataHealthChecks(report, answers) };
}

function devDataIsRead(args: readonly string[]): boolean {
  return readCommands.has(args.slice(0, 2).join(" "));
}

/**
 * Anything but an array counts as an empty list, so an answer without the field yields no names.
 */
function namesOf(list: unknown, field: string): string[] {
  return (Array.isArray(list) ? list : []).map((entry) => textOf(recordOf(entry)[field]));
}

/**
 * A record needs a text dt to become a row; its other fields turn null when they aren't finite
 * numbers. Rows are sorted by dt from latest to earliest, and the findings rely on the first being
 * the newest.
 */
function rollupRows(records: readonly unknown[]): UsageRollups["rows"] {
  return records
    .filter(isRecord)
    .flatMap(({ dt, activeInstalls, meanL7, medianL7, generatedAt }) =>
      typeof dt === "string"
        ? {
            dt,
            activeInstalls: finite(activeInstalls),
            meanL7: finite(meanL7),
            medianL7: finite(medianL7),
            generatedAt: finite(generatedAt),
          }
        : [],
    )
    .sort((a, b) => (a.dt < b.dt ? 1 : -1));
}

function globalDevDataHealthChecks(
  report: Omit<GlobalDevDataReport, "health">,
  answers: Answers,
): DataFinding[] {
  const { profile, region, profiles, account, feedback, reputation, rollups } = report;
  const finding = (id: string, title: string, severity: DataFinding["severity"], detail: string) => ({
    id,
    title,
    severity,
    detail,
  });
  // The order of the tests matters: no profile gives "off", a part never asked for or failed gives
  // "unknown", and only a successful read lets the count decide. A count of 0 is thus a "gap" only
  // when the source was really reached.
  const judge = (id: string, title: string, part: Part<unknown>, count: number, ok: string, gap: string) => {
    if (!profile) return finding(id, title, "off", "No AWS profile selected.");
    if (!part) return finding(id, title, "unknown", "Not read: the account could not be resolved.");
    if (!part.ok) return finding(id, title, "unknown", part.error);
    return count > 0 ? finding(id, title, "ok", ok) : finding(id, title, "gap", gap);
  };
  const { identity } = answers;
  // This text is used only when a profile is chosen but its identity didn't resolve.
  const error = identity && !identity.ok ? identity.error : "not attempted";
  const credentials: [DataFinding["severity"], string] = !profile
    ? [
        "off",
        `No AWS profile selected, so no global data is read. ${profiles.length} profiles found in ~/.aws.`,
      ]
    : identity?.ok
      ? ["ok", `Profile ${profile} resolves to account ${account ?? "(unknown)"} in ${region}.`]
      : ["unknown", `Profile ${profile} could not be used: ${error}`];
  return [
    finding("aws-credentials", "AWS credentials", ...credentials),
    judge(
      "global-feedback",
      "Feedback inbox",
      answers.feedback,
      feedback.total,
      `${feedback.total} reports in ${feedback.table}${feedback.truncated ? " (scan truncated at the row cap)" : ""}.`,
      "The feedback table is reachable and holds no reports. Either nobody has submitted one, or /v1/feedback is not writing. Items expire on a 180-day TTL.",
    ),
    judge(
      "global-reputation",
      "Tool reputation counters",
      answers.reputation,
      reputation.total,
      `${reputation.total} cells (${reputation.globalCells} global, ${reputation.contextCells} per-context) over ${reputation.decisions} prompted decisions.`,
      "The reputation table is reachable and holds no counters, so ingest has written no tool decisions.",
    ),
    judge(
      "global-rollups",
      "North-star rollups",
      answers.rollups,
      rollups.objects,
      `${rollups.objects} daily rollup objects under rollups/ in ${rollups.bucket}; newest is ${rollups.rows[0]?.dt ?? "(unparsable)"}.`,
      "The raw bucket is reachable and holds no rollups/ objects, so the daily rollup Lambda has not written one.",
    ),
  ];
}

/** The names in the user's AWS configuration. */
export async function listAwsProfiles(home: string): Promise<string[]> {
  // A name found in both files is listed once.
  const names = new Set<string>();
  for (const file of ["config", "credentials"]) {
    // A missing or unreadable file counts as empty, so having just one of the two is enough.
    const text = await readFile(join(home, ".aws", file), "utf8").catch(() => "");
    // Only a section header alone on its line matches; spaces and tabs around it and a Windows
    // line end are allowed.
    for (const [, section = ""] of text.matchAll(/^[ \t]*\[([^\]\n]*)\][ \t]*\r?$/gm)) {
      const given = section.trim();
      if (given.startsWith("sso-session")) continue;
      // The config file writes "[profile dev]" where the credentials file writes "[dev]", so the
      // prefix is taken off only in the former and both give "dev". "[default]" has no prefix and
      // passes as it is.
      const name = (file === "config" ? given.replace(/^profile\s+/, "") : given).trim();
      if (isAwsProfileName(name)) names.add(name);
    }
  }
  return [...names].sort();
}
