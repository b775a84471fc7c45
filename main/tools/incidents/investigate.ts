/*
 * Turns a list of proposed looks into evidence and, if wanted, a conclusion drawn from it by a
 * model. A call is planned first, which sorts out what may not run; the rest run together, and
 * their results become one text. That text goes to the synthesis, whose citations are then checked
 * against the same results. The evidence is part of the output whether or not a conclusion came
 * about, so a reader can compare the two.
 */
import { textOf } from "../../../common/records.ts";
import { fenceToolOutput } from "../../../common/text/fences.ts";
import { clipText, countOf } from "../../../common/text/text.ts";
import type { ToolContext, ToolDefinition } from "../../../common/tools/toolDefinition.ts";
import { callFolder } from "../files/callFolder.ts";
import { readingVerdict } from "../files/placeVerdicts.ts";
import { cancelledResult, failedResult, succeededResult } from "../files/toolResults.ts";
import { innerModelAuthor } from "../modelBacked/modelBackedTool.ts";
import { type CitationCheck, checkCitations, probeEvidence, refusalsText } from "./evidence.ts";
import { maxProbes, type ProbeResult, planProbes, type Refusal, runProbes } from "./probes.ts";
import { investigateSynthesis } from "./synthesis.ts";

const name = "investigate";

/**
 * What a call leaves behind as data, next to the text that the model reads.
 */
interface InvestigationFields {
  /**
   * Counts only the probes that were planned, so answered and failed add up to it; the refused
   * ones stand apart.
   */
  probes: number;
  answered: number;
  failed: number;
  refused: Refusal[];
  results: ProbeResult[];
  /** May be empty. */
  synthesis: string;
  /** Null without a synthesis. */
  citations: CitationCheck | null;
  /**
   * Holds the same sentences that the output shows after its warning sign.
   */
  warnings: string[];
}

/** Diagnoses an incident from many small looks at once. It only reads. */
export function createInvestigateTool(): ToolDefinition<InvestigationFields> {
  return {
    name,
    effect: "read",
    description:
      "Diagnose a production incident: runs many small READ-ONLY probes at once against the user's own AWS account (through their own `aws` client) and against their repository, and consolidates the answers into a cause and next steps in which every claim cites the probe that it rests on. You choose the probes; the tool runs them concurrently, reports a failed probe as a failure and never as an empty result, and checks the citations. Probe kinds: `aws` (an argument list, read verbs only) and `repo` (one read-only command line such as git log, gh run view, rg or kubectl get, without pipes).",
    parameters: {
      type: "object",
      properties: {
        incident: {
          type: "string",
          description: "What was observed, and when. Include the alert text if there is one.",
        },
        probes: {
          type: "array",
          description: `Up to ${maxProbes} independent read-only probes, run concurrently.`,
          items: {
            type: "object",
            properties: {
              id: { type: "string", description: "Short unique id — findings cite it, e.g. `p3`." },
              kind: { type: "string", enum: ["aws", "repo"] },
              why: { type: "string", description: "What this probe is meant to establish." },
              argv: {
                type: "array",
                items: { type: "string" },
                description:
                  'aws: e.g. ["logs", "filter-log-events", "--log-group-name", "/aws/lambda/checkout"].',
              },
              command: { type: "string", description: "repo: e.g. `git log --oneline -20`." },
            },
            required: ["id", "kind"],
          },
        },
        synthesize: {
          type: "boolean",
          description: "Also produce a cited cause and next steps (default true).",
        },
      },
      required: ["incident", "probes"],
    },
    tier: "safe",
    stop: "cancel",
    requires: { network: true },
    contractible: false,
    surface: "desktop",
    effects: [],
    cost: "moderate",
    category: "Incidents",
    // The probes read what they like in the folder that the call names.
    classify: (args, context) => readingVerdict({ ...args, path: "." }, context, "Probing it"),
    // The arguments come from a model and may have any shape, so a probes value that is no list
    // counts as 0.
    summarize: ({ incident, probes }) =>
      `investigate "${clipText(incident, 60)}" with ${Array.isArray(probes) ? probes.length : 0} probe(s)`,
    async run(args, context) {
      // Looked at before any planning, so a call that is already stopped starts no probe.
      const stopped = cancelledResult(name, context);
      if (stopped) return stopped;
      if (!context.probes) return failedResult(name, "this session has no probe runner wired");
      const { probes, refused } = planProbes(args.probes);
      // With nothing to run the call fails, but the reasons go along, so the model can mend its
      // probes and not just repeat them.
      if (probes.length === 0) {
        const why = refused.length > 0 ? `\n\nRefused:\n${refusalsText(refused)}` : "";
        return failedResult(name, `no runnable probes.${why}`, { refused });
      }
      const total = probes.length;
      // Progress goes from 0 to total in two steps: here, and when the synthesis begins. Single
      // probes aren't reported.
      context.onToolStatus?.({ text: `Running ${countOf(total, "probe")}…`, progress: 0, total });
      // The probes run in the folder that the call names, the one that classify judged.
      const results = await runProbes(probes, context.probes, {
        cwd: callFolder(args, context),
        signal: context.signal,
      });
      const evidence = probeEvidence(results, refused);
      const answered = results.filter(({ ok }) => ok).length;
      // Without a single answer there is nothing to conclude from, so no model is asked. The same
      // holds when the caller set synthesize to false or stopped the call while the probes ran.
      const isWanted = args.synthesize !== false && answered > 0 && !context.signal?.aborted;
      if (isWanted) {
        const text = "Checking the evidence and forming a hypothesis…";
        context.onToolStatus?.({ text, progress: total, total });
      }
      // Three outcomes are told apart from here on: an empty text when none was wanted, null when
      // the model's answer was rejected, and else the conclusion.
      const synthesis = isWanted ? await concludeFrom(evidence, args.incident, context) : "";
      // A rejected synthesis is checked as an empty text. That cites nothing and isn't uncited
      // either, so its only warning is the one about the rejection.
      const citations = isWanted ? checkCitations(synthesis ?? "", results) : null;
      const warnings = [
        ...(citations ? citationWarnings(citations) : []),
        ...(synthesis === null
          ? ["the model-backed synthesis was rejected, so only the probe evidence is shown"]
          : []),
      ];
      // The conclusion comes first, fenced and marked with its author, so that it isn't read as a
      // finding. The warnings follow right after it, and the evidence closes the output.
      const output = [
        ...(synthesis
          ? [fenceToolOutput("Model-backed synthesis", { author: innerModelAuthor, text: synthesis })]
          : []),
        ...(warnings.length > 0
          ? [`⚠ ${synthesis ? "The conclusion above " : ""}${warnings.join("; ")}.`]
          : []),
        evidence,
      ].join("\n");
      // Asked again because the stop may have come during the probes or the synthesis; a cancelled
      // call then isn't reported as a success.
      return (
        cancelledResult(name, context) ??
        succeededResult(name, output, {
          probes: total,
          answered,
          failed: total - answered,
          refused,
          results,
          synthesis: synthesis ?? "",
          citations,
          warnings,
        })
      );
    },
    render: ({ output }) => output,
  };
}

/** Null when the model gave no sound answer. */
async function concludeFrom(
  evidence: string,
  incident: unknown,
  context: ToolContext,
): Promise<string | null> {
  // The incident is whatever the caller passed, so it is made a text and cut to 1000 characters
  // before it goes into the prompt.
  const input = { incident: textOf(incident).slice(0, 1000), evidence };
  const { value } = await investigateSynthesis.run(input, context);
  return value ? value.text.trim() : null;
}

/**
 * For invented p9 and failed p2 this gives two sentences, which the caller joins with a semicolon.
 * The third can't occur beside them, since uncited requires that all lists of ids are empty.
 */
function citationWarnings({ invented, unsupported, uncited }: CitationCheck): string[] {
  return [
    ...(invented.length > 0 ? [`cites probe(s) that do not exist: ${invented.join(", ")}`] : []),
    ...(unsupported.length > 0
      ? [`cites probe(s) that FAILED, so those claims rest on nothing: ${unsupported.join(", ")}`]
      : []),
    ...(uncited ? ["cites no probe at all, so none of it is evidenced"] : []),
  ];
}
