/** The looks that an investigation consists of: planned, and run a few at a time. */
import { errorText, isRecord, textOf } from "../../../common/records.ts";
import type { DiagnosticProbes } from "../../../common/tools/services.ts";
import { isDiagnosticAwsRead, repoProbeAllowed } from "./readTests.ts";

interface ProbeAim {
  /** What findings cite. */
  id: string;
  why: string;
}

/**
 * The kind decides which other field exists: a list of arguments for aws, one command line for
 * repo.
 */
export type InvestigateProbe = ProbeAim &
  ({ kind: "aws"; argv: string[] } | { kind: "repo"; command: string });

/**
 * A probe that was never run, under its own id or the one from its place in the list.
 */
export interface Refusal {
  id: string;
  reason: string;
}

/**
 * Repeats the probe itself, so the evidence can show what was asked without looking it up.
 */
export type ProbeResult = InvestigateProbe & { ok: boolean; output: string; error: string; ms: number };

export const maxProbes = 24;
/**
 * With 24 probes that all reach the time limit, six at once make four rounds of 25 seconds, about
 * 100 seconds in all.
 */
const probesAtOnce = 6;
const probeTimeoutMs = 25_000;
const maxOutputCharacters = 6000;
const maxErrorCharacters = 400;
const maxWhyCharacters = 200;

/**
 * Takes whatever the model sent: a value that is no list plans nothing, and an entry that is no
 * record is refused for its kind. Each entry ends up in just one of the two lists.
 */
export function planProbes(given: unknown): { probes: InvestigateProbe[]; refused: Refusal[] } {
  const probes: InvestigateProbe[] = [];
  const refused: Refusal[] = [];
  const seen = new Set<string>();
  for (const [at, entry] of (Array.isArray(given) ? given : []).entries()) {
    const { id: named, why, ...what } = isRecord(entry) ? entry : {};
    // Places count from 1, so an unnamed fourth entry is p4. Such a name can meet one that was
    // given, and then the later entry is the duplicate.
    const id = textOf(named).trim() || `p${at + 1}`;
    const aim: ProbeAim = { id, why: textOf(why).trim().slice(0, maxWhyCharacters) };
    // A text here is a reason for refusal, an object is a probe. Only accepted probes count
    // towards the limit, so refused ones take up no place.
    const probe = seen.has(id)
      ? "duplicate probe id — every finding is cited by id, so they must be unique"
      : probes.length >= maxProbes
        ? `over the ${maxProbes}-probe limit for one investigation`
        : readingProbe(aim, what);
    // Refused ids are remembered too, so one id never stands for both a refusal and a probe.
    seen.add(id);
    if (typeof probe === "string") refused.push({ id, reason: probe });
    else probes.push(probe);
  }
  return { probes, refused };
}

/** The probe, or why it can't be one. */
function readingProbe(aim: ProbeAim, what: Record<string, unknown>): InvestigateProbe | string {
  const kind = textOf(what.kind);
  if (kind === "aws") {
    const argv = (Array.isArray(what.argv) ? what.argv : []).map(textOf);
    if (isDiagnosticAwsRead(argv)) return { ...aim, kind, argv };
    // Only the first words are quoted back, cut to 60 characters, so a long argument list can't
    // swell the evidence.
    return `not a read: \`aws ${argv.slice(0, 2).join(" ").slice(0, 60)}\` is not on the diagnostic read list`;
  }
  if (kind === "repo") {
    const command = textOf(what.command).trim();
    return repoProbeAllowed(command) ? { ...aim, kind, command } : `not a read: \`${command.slice(0, 80)}\``;
  }
  return `unknown probe kind ${kind.slice(0, 40)} — use "aws" or "repo"`;
}

/** The results stand in the order of the probes. A stop leaves out those that hadn't begun. */
export async function runProbes(
  probes: readonly InvestigateProbe[],
  runner: DiagnosticProbes,
  { cwd, signal }: { cwd: string; signal?: AbortSignal },
): Promise<ProbeResult[]> {
  // Places are taken in order and each one taken is filled, so a stop shortens this list but
  // leaves no gap in it.
  const results: ProbeResult[] = [];
  let next = 0;
  async function work(): Promise<void> {
    while (next < probes.length && !signal?.aborted) {
      // Nothing is awaited between the check and this step, so two workers can't take the same
      // probe.
      const at = next++;
      const probe = probes[at] as InvestigateProbe;
      const startedAt = performance.now();
      // A runner that throws becomes a failed probe; otherwise it would reject the whole run and
      // lose the other answers.
      const answer = await runProbe(probe, runner, cwd).catch((error) => ({ error: errorText(error) }));
      const { output = "", error = "" }: ProbeAnswer = answer;
      // Success hangs on whether the answer has an output, not on its length, so an empty output
      // still counts as answered.
      results[at] = {
        ...probe,
        ok: "output" in answer,
        output:
          output.length > maxOutputCharacters
            ? `${output.slice(0, maxOutputCharacters)}\n… (clipped)`
            : output,
        error: error.slice(0, maxErrorCharacters),
        ms: Math.round(performance.now() - startedAt),
      };
    }
  }
  // Starts no more workers than there are probes; each takes the next one until none is left.
  await Promise.all(Array.from({ length: Math.min(probesAtOnce, probes.length) }, work));
  return results;
}

type ProbeAnswer = { output: string; error?: never } | { output?: never; error: string };

async function runProbe(
  probe: InvestigateProbe,
  runner: DiagnosticProbes,
  cwd: string,
): Promise<ProbeAnswer> {
  const timeoutMs = probeTimeoutMs;
  if (probe.kind === "aws") {
    const answer = await runner.aws(probe.argv, { timeoutMs });
    if (!answer.ok) return { error: answer.error || "the aws CLI failed" };
    const { value } = answer;
    // Text stays as it is, other values become indented JSON. JSON.stringify gives undefined for
    // undefined, which becomes an empty output here.
    return { output: typeof value === "string" ? value : (JSON.stringify(value, null, 2) ?? "") };
  }
  const { exitCode, timedOut, output, stdout } = await runner.repo(probe.command, { timeoutMs, cwd });
  // Comes before the exit code, so output cut short by the limit is never passed off as a full
  // answer.
  if (timedOut) return { error: `no end after ${timeoutMs / 1000} seconds` };
  // Counting, they print also what they didn't find. A refusal has no standard output.
  const foundNothing = exitCode === 1 && (!output || Boolean(stdout)) && /^(?:rg|grep)\b/.test(probe.command);
  // A grep that exits with 1 and prints nothing gives an empty output, shown later as "(no rows)".
  // Any other exit code but 0 is a failure, explained by its output or, lacking that, by its
  // number.
  return exitCode === 0 || foundNothing ? { output } : { error: output || `exit ${exitCode}` };
}
