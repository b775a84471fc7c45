/** What happens on GitHub around the user's pull requests, asked of its command-line client. */
import {
  isRecord,
  parseJson,
  recordOf,
  textOf,
  trimmed,
  type UnknownRecord,
} from "../../../../common/records.ts";
import { type EventSource, eventsOfProbes, type RunCommand } from "./eventEnvelope.ts";

const pullFields = "number,title,repository,updatedAt,url,author,body";
/**
 * The row goes into `structured` as a whole, so a field that no code here reads, such as
 * `headBranch`, still travels with the event.
 */
const runFields = "workflowName,createdAt,url,databaseId,headBranch";

interface Tools {
  run: RunCommand;
  now: () => number;
}

/** With repositories, their failed workflow runs are events, too. */
export function createGithubSource({ repos = [] }: { repos?: readonly string[] } = {}): EventSource {
  return {
    name: "github",
    triagePrior: "digest",
    poll: (tools) =>
      eventsOfProbes("github", [
        searchPrEvents(tools, "--review-requested=@me", "pull_request.review_requested"),
        searchPrEvents(tools, "--author=@me", "pull_request.updated"),
        ...repos.map((repo) => failedRunEvents(tools, repo)),
      ]),
  };
}

/**
 * Rejects when the command fails or its output is no array; eventsOfProbes then counts this
 * question as unanswered and keeps what the others found.
 */
async function searchPrEvents({ run, now }: Tools, filter: string, kind: string): Promise<unknown[]> {
  const args = ["search", "prs", filter, "--state=open", "--json", pullFields, "--limit", "50"];
  const rows = listOf(await run("gh", args), `gh search prs (${filter})`);
  return rows.flatMap((row) => pullRequestEvent(row, kind, now) ?? []);
}

/** With each change a pull request is a new event. */
function pullRequestEvent(row: UnknownRecord, kind: string, now: () => number): unknown {
  const repo = trimmed(recordOf(row.repository).nameWithOwner);
  // Repository and number make up the id, so a row that lacks either is skipped.
  if (!repo || typeof row.number !== "number") return null;
  const id = `${repo}#${row.number}`;
  const login = trimmed(recordOf(row.author).login);
  const ts = timeOf(row.updatedAt, now);
  // The id has to end in `@` and digits, since thingOf cuts them off to recognise the pull
  // request: `github:pull_request.updated:o/app#4@123` becomes `pr:o/app#4`, and so does a review
  // request for it.
  return {
    eventId: `github:${kind}:${id}@${ts}`,
    source: "github",
    kind,
    ts,
    actor: { id: login, display: login, relationship: login.endsWith("[bot]") ? "bot" : "teammate" },
    subject: { id, title: row.title, url: row.url },
    text: row.body,
    structured: row,
    threadId: id,
  };
}

async function failedRunEvents({ run, now }: Tools, repo: string): Promise<unknown[]> {
  const args = ["run", "list", "--repo", repo, "--status", "failure", "--json", runFields, "--limit", "20"];
  const kind = "workflow_run.failed";
  return listOf(await run("gh", args), `gh run list (${repo})`).flatMap((row) => {
    const workflow = trimmed(row.workflowName);
    if (!workflow) return [];
    const ts = timeOf(row.createdAt, now);
    const id = `${repo}:${workflow}`;
    // The run's own number keeps the id the same from poll to poll, as in `o/app:CI build@9`; its
    // creation time stands in when there is none.
    return {
      eventId: `github:${kind}:${id}@${typeof row.databaseId === "number" ? row.databaseId : ts}`,
      source: "github",
      kind,
      ts,
      actor: { id: "github-actions[bot]", display: workflow, relationship: "bot" },
      subject: { id, title: `${repo}: "${workflow}" failed`, url: row.url },
      text: "",
      structured: row,
      threadId: id,
    };
  });
}

/**
 * An empty array is a good answer without events. Anything that isn't an array throws, and `what`
 * names the command in the message.
 */
function listOf(output: string, what: string): UnknownRecord[] {
  const rows = parseJson(output);
  if (!Array.isArray(rows)) throw new Error(`${what} output was not a JSON array`);
  return rows.filter(isRecord);
}

function timeOf(value: unknown, now: () => number): number {
  // Date.parse gives NaN for what it can't read, which is falsy, so the clock takes its place.
  return Date.parse(textOf(value)) || now();
}
