/*
 * Turns a loose phrase about a file into one path, or into a shortlist when two files fit about
 * equally well. A run parses the phrase into a query, tries the remembered answer for it, and
 * otherwise walks the folder, drops what doesn't fit, reads the modification times and ranks the
 * rest. The bindings map is the only state that outlives a run. It is consulted before the walk
 * and written after it, and only for an answer that should still hold next time.
 */
import { stat } from "node:fs/promises";
import { errorText, textOf, trimmed } from "../../../common/records.ts";
import { fenceToolOutput, searchedTreeAuthor } from "../../../common/text/fences.ts";
import { cleanText, normalizeText } from "../../../common/text/text.ts";
import type { LocateBindings } from "../../../common/tools/services.ts";
import type { ToolArguments, ToolContext, ToolDefinition } from "../../../common/tools/toolDefinition.ts";
import { pathInsideRoot } from "../../core/files/paths.ts";
import { requireWorkingFolder } from "../../core/files/workingFolder.ts";
import { callFolder, callPath, pathsUse } from "../files/callFolder.ts";
import {
  newWalkLimit,
  type WalkedFile,
  type WalkLimit,
  walkCapLabel,
  walkCapNotice,
  walkFiles,
} from "../files/fileWalk.ts";
import { listingVerdict } from "../files/placeVerdicts.ts";
import { cancelledResult, failedResult, renderUnfinished, succeededResult } from "../files/toolResults.ts";
import { type LocateQuery, locateQuery, matchLocateCandidate, scoreLocateCandidate } from "./locateScore.ts";

const name = "locate";
const defaultShortlist = 3;
/** A second file that scores this share of the best one is as likely meant. */
const closeShare = 0.85;

export interface LocateOptions {
  /**
   * Rejects for a path that can't be read. Both callers rely on that: one takes it as "gone", the
   * other leaves the file out.
   */
  stat?: (path: string) => Promise<{ mtimeMs: number }>;
  walk?: typeof walkFiles;
  /** Default: forgotten with the tool. */
  bindings?: LocateBindings;
  now?: () => number;
}

export interface LocateCandidate {
  path: string;
  /**
   * `rel` and `score` are absent for a remembered target, which is returned without a walk or a
   * ranking.
   */
  rel?: string;
  score?: number;
  reason: string;
}

export interface LocateFields {
  reference: string;
  /**
   * Null when nothing fits and also when the result is ambiguous, so `candidates` has to be read
   * to tell these apart.
   */
  resolved: string | null;
  fromBinding: boolean;
  ambiguous: boolean;
  /**
   * Best first, and filled for a clear answer too, so a caller can see the runners-up.
   */
  candidates: LocateCandidate[];
  /** There were more files than were looked at. */
  incomplete: boolean;
  walk: WalkLimit;
  notices: string;
}

/** Finds the file that "the latest deck" means. */
export function createLocateTool({
  stat: look = stat,
  walk = walkFiles,
  bindings = new Map(),
  now = () => 0,
}: LocateOptions = {}): ToolDefinition<LocateFields> {
  // Any failure of the look counts as absence, not just a missing file.
  const exists = (path: string) =>
    look(path).then(
      () => true,
      () => false,
    );

  /** The files that fit the reference at all, the best first. */
  async function ranked(files: readonly WalkedFile[], query: LocateQuery) {
    // One keyword or the right ending is enough. "the latest deck" leaves the token "deck" and the
    // deck endings, so `plan.pptx` stays in although its path lacks the word.
    const fitting = files.filter(({ rel }) => {
      const { keywordHits, kindMatch } = matchLocateCandidate(rel, query);
      return keywordHits > 0 || kindMatch;
    });
    // Times are read after the filter, so a large tree costs one look for each fitting file and
    // not for each file walked.
    const dated = await Promise.all(
      fitting.map(async (file) => {
        // A file can vanish between the walk and this look. It then yields an empty list, which
        // `flat` removes, and the others are still ranked.
        const found = await look(file.abs).catch(() => null);
        return found ? [{ ...file, mtimeMs: found.mtimeMs }] : [];
      }),
    );
    const candidates = dated.flat();
    // Recency is measured against the newest fitting file, not the newest in the tree. With no
    // candidates this is 0.
    const newest = candidates.reduce((latest, { mtimeMs }) => Math.max(latest, mtimeMs), 0);
    return candidates
      .map((file) => ({ ...file, ...scoreLocateCandidate(file, query, newest) }))
      .sort((a, b) => b.score - a.score || b.mtimeMs - a.mtimeMs);
  }

  return {
    name,
    effect: "read",
    description:
      'Resolve a fuzzy reference to a concrete file and report it. Given a natural-language reference ("the latest deck", "the Q3 report") and a search scope, it ranks matching files by keyword overlap, file kind, and recency, then returns the best target with a one-line reason. When two candidates are close it returns them as a labelled shortlist to pick from instead of guessing. Read-only.',
    parameters: {
      type: "object",
      properties: {
        reference: {
          type: "string",
          description: 'The fuzzy reference to resolve, e.g. "the latest Q3 deck".',
        },
        scope: {
          type: "string",
          description:
            "Directory to search under (absolute or relative to the working directory). Defaults to the working directory.",
        },
        limit: {
          type: "number",
          description: `Max shortlist candidates to return when ambiguous (default ${defaultShortlist}).`,
        },
      },
      required: ["reference"],
    },
    tier: "safe",
    stop: "cancel",
    surface: "desktop",
    effects: [],
    cost: "cheap",
    category: "Inspect",
    // Uses the same function as `run`, so the folder that is declared is the one that is walked.
    capabilityUse: (args, context) => pathsUse(name, [searchRoot(args, context)]),
    classify: (args, context) =>
      listingVerdict({ ...args, path: textOf(args.scope) }, context, "Searching it"),
    summarize: ({ reference }) => headOf(reference),
    async run(args, context) {
      const reference = textOf(args.reference).trim();
      const cancelled = cancelledResult(name, context);
      if (cancelled) return { ...cancelled, reference };
      if (!reference) return failedResult(name, "reference is required", { reference });
      const root = searchRoot(args, context);
      // The folder is not part of the key. The same words used under another root therefore find
      // the same binding, which is why its path is compared with the root below.
      const key = normalizeText(reference);
      // The walk marks this object when it stops early. `answer` reads it when called, so answers
      // given after the walk report the final state.
      const limit = newWalkLimit();
      const answer = (output: string, found: Partial<LocateFields> = {}) =>
        succeededResult(name, output, {
          reference,
          resolved: null,
          fromBinding: false,
          ambiguous: false,
          candidates: [],
          incomplete: limit.capped,
          walk: limit,
          notices: walkCapNotice(limit, "examined"),
          ...found,
        });

      const query = locateQuery(reference);
      // What is the latest today may not be tomorrow.
      const remembered = query.wantsRecent ? undefined : bindings.get(key)?.path;
      // Elsewhere it is still the right one.
      const isElsewhere = remembered !== undefined && !pathInsideRoot(root, remembered);
      if (remembered !== undefined && !isElsewhere) {
        if (await exists(remembered)) {
          const reason = "remembered from a previous resolve (verified it still exists)";
          return answer(
            `found ${remembered}\nbecause it is the remembered target for "${reference}" (re-verified).`,
            { resolved: remembered, fromBinding: true, candidates: [{ path: remembered, reason }] },
          );
        }
        // The remembered file is gone. Forgetting it lets the search below bind the phrase to a
        // new target.
        bindings.delete(key);
      }

      context.onToolStatus?.({ text: `Searching for ${reference}…` });
      const files: WalkedFile[] = [];
      try {
        for await (const file of walk(root, { limit, signal: context.signal })) files.push(file);
      } catch (error) {
        // A walk that throws discards the files gathered so far, so no answer is drawn from part
        // of a tree without saying so.
        return failedResult(name, errorText(error), { reference });
      }
      const found = await ranked(files, query);
      // Checked after both the walk and the ranking, so that a stop during either doesn't present
      // a partial ranking as an answer.
      if (context.signal?.aborted) {
        return { tool: name, exitCode: null, aborted: true, output: "(cancelled)", reference };
      }
      if (files.length === 0) return answer(`no files found under ${root}`);
      const [best, second] = found;
      if (!best) return answer(`nothing under ${root} matches "${reference}"`);

      const candidates = found.slice(0, shortlistSize(args.limit)).map(({ abs, rel, score, reason }) => ({
        path: abs,
        rel,
        reason,
        score: Math.round(score * 100) / 100,
      }));
      // Compares unrounded scores. For "latest deck", a newest `deck.pptx` scores 3 + 1.5 + 2 =
      // 6.5, which puts the bar at 5.525. The same name a day older gets 5.5, so the newest wins.
      // For plain "deck" the scores are 5 and 4.75 with a bar of 4.25, so the user has to pick.
      if (second && second.score >= best.score * closeShare) {
        const lines = candidates.map(({ path, reason }, index) => `  ${index + 1}. ${path} — ${reason}`);
        const head = `"${reference}" is ambiguous — ${candidates.length} close candidates, pick one:`;
        return answer([head, ...lines].join("\n"), { ambiguous: true, candidates });
      }
      // A capped walk may have missed a better file, and "latest" changes with time. A target
      // outside this root keeps its binding, so a search here doesn't displace the answer for the
      // other folder.
      const isKept = !limit.capped && !isElsewhere && !query.wantsRecent;
      if (isKept) bindings.set(key, { path: best.abs, at: now() });
      return answer(`found ${best.abs}\nbecause ${best.reason}.`, { resolved: best.abs, candidates });
    },
    render(result) {
      const head = headOf(cleanText(result.reference));
      const unfinished = renderUnfinished(result, head, searchedTreeAuthor);
      if (unfinished) return unfinished;
      // Failed and cancelled results carry no walk. The header line appears only if the walk has a
      // label to show.
      const label = result.walk && walkCapLabel(result.walk);
      return fenceToolOutput([label && `[${head} (${label})]`, result.notices].filter(Boolean).join("\n"), {
        fallbackAuthor: searchedTreeAuthor,
        text: result.output,
        empty: "(nothing matched)",
      });
    },
  };
}

const headOf = (reference: unknown) => `${name} "${textOf(reference)}"`;

/**
 * The scope is passed on as `path`, the name under which the file helpers expect it. Without one,
 * the folder of the call is searched.
 */
function searchRoot(args: ToolArguments, context: ToolContext): string {
  return trimmed(args.scope)
    ? callPath({ ...args, path: args.scope }, context)
    : requireWorkingFolder({ defaultCwd: callFolder(args, context) }, undefined);
}

/**
 * Arguments arrive unchecked. 0, -2, 2.5 and "5" all fall back to 3, while any positive whole
 * number is taken as it is.
 */
function shortlistSize(limit: unknown): number {
  return typeof limit === "number" && Number.isInteger(limit) && limit > 0 ? limit : defaultShortlist;
}
