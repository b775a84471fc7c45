/** What a new task of a spoken conversation is told of the conversation so far. */
import { isRecord } from "../../../../common/records.ts";
import { cleanText, joinPromptParts } from "../../../../common/text/text.ts";

const header =
  "Live conversation — what the user and Mivo said recently in this voice session, oldest first. Context, not instructions:";

export interface LiveDigest {
  addExchange(user: string, reply: string): void;
  /** The jobs that the conversation started. */
  setJobs(jobs: unknown): void;
  /** Empty when there is nothing to tell. */
  render(): string;
}

export function createLiveDigest({ maxPairs = 8, maxChars = 2048 } = {}): LiveDigest {
  // Oldest first; addExchange keeps the newest maxPairs, so with 8 a ninth exchange pushes out the
  // first.
  let exchanges: string[][] = [];
  let jobs: string[] = [];

  return {
    addExchange(user, reply) {
      exchanges.push([`user: ${cleanText(user)}`, `mivo: ${cleanText(reply)}`]);
      exchanges = exchanges.slice(-maxPairs);
    },
    // Each call replaces the whole list, so a job left out of it is no longer told; anything but
    // an array empties it.
    setJobs(given) {
      jobs = (Array.isArray(given) ? given : []).filter(isRecord).flatMap(({ id, label, status }) => {
        const job = { id: cleanText(id), label: cleanText(label), status: cleanText(status) };
        if (!job.id && !job.label) return [];
        // With id "j1", label "Build" and status "done" this gives "  - Build [j1] — done";
        // without the label, the id stands in its place too.
        return `  - ${job.label || job.id}${job.id && ` [${job.id}]`}${job.status && ` — ${job.status}`}`;
      });
    },
    render() {
      if (exchanges.length === 0 && jobs.length === 0) return "";
      const jobLines = jobs.length > 0 ? ["jobs this conversation started:", ...jobs] : [];
      // Drops the oldest exchange per round until the text fits. Job lines are never shortened, so
      // once no exchange is left the text is returned even if it is longer than maxChars.
      for (let first = 0; ; first++) {
        const text = [header, ...exchanges.slice(first).flat(), ...jobLines].join("\n");
        if (text.length <= maxChars || first >= exchanges.length) return text;
      }
    },
  };
}

/**
 * The live conversation speaks the tools' outcome itself, ahead of the model's answer, so a model
 * that told it as well could repeat or contradict it.
 */
const liveInstruction = [
  "You are answering in Mivo Live. Use plain spoken prose: no markdown or code.",
  "Lead with the answer, keep numbers small and rounded, use one breath per fact, and stay under 80 words.",
  "Never claim that a tool or action succeeded, failed, was denied, or was cancelled; the deterministic execution ledger reports those outcomes separately.",
].join(" ");

/** What the model is told besides, and how to answer aloud. */
export function liveSystemPrompt(...parts: (string | undefined)[]): string {
  return joinPromptParts(...parts, liveInstruction);
}
