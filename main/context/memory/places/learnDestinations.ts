/** Learns from a turn where the user works. */
import type { DesktopContext } from "../../../../common/sessions/desktopContext.ts";
import { redactForMemory } from "../../../../common/text/redaction.ts";
import type { ToolCallObservation } from "../../../turn/runners/toolCallRecorder.ts";
import { isSuccessful } from "../asks/memoryEpisode.ts";
import type { MemoryStore } from "../store/memoryStore.ts";
import { actingTools } from "./actingTools.ts";
import {
  type DestinationNote,
  type DestinationRecord,
  getDestination,
  listDestinations,
  upsertDestination,
} from "./destinations.ts";
import { isLearnablePath, pathsInText, pathsOfCall } from "./learnablePaths.ts";
import { locateTool } from "./locateBindings.ts";
import { fromHomeLocator, isPathLocator, locatorBaseName, locatorParent, toHomeLocator } from "./locators.ts";
import type { PathProbe } from "./pathProbe.ts";
import { windowTitleTarget } from "./windowTitleTarget.ts";

/** The most places learned of one turn. */
const maxPlaces = 25;

export interface LearnedTurn {
  intent: string;
  tools: readonly string[];
  outcome: string;
  cwd: string | null;
  observations: readonly ToolCallObservation[];
  context: DesktopContext;
  home: string;
}

export function learnDestinations(
  store: MemoryStore,
  turn: LearnedTurn,
  { now, probe }: { now: number; probe: PathProbe },
): DestinationRecord[] {
  const { intent, context, home } = turn;
  const written: DestinationRecord[] = [];
  const learn = (note: DestinationNote | null) => {
    const record = note && upsertDestination(store, { ...note, intent }, now);
    if (record) written.push(record);
  };
  const named = [...namedPlaces(turn).values()];
  // Where the user worked comes first, and nothing is looked up that has no room.
  for (const use of ["used", "observed"]) {
    for (const place of named) {
      if (written.length === maxPlaces) return written;
      if (place.provenance === use) learn(placeAt(place, home, probe));
    }
  }
  const title = redactForMemory(context.windowTitle ?? "").clean;
  const target = windowTitleTarget(context.frontApp, title);
  if (target && written.length < maxPlaces) learn(target);
  const parents = written
    .filter(({ kind }) => kind === "repo")
    .flatMap(({ locator }) => locatorParent(locator) ?? []);
  const room = maxPlaces - written.length;
  if (parents.length === 0 || room === 0) return written;
  return [...written, ...promoteRepoParents(store, { parents, intent }, { now, max: room })];
}

interface NamedPlace {
  locator: string;
  provenance: "used" | "observed";
  tool?: string;
}

/** Each path that the turn named, with the strongest use it made of it. */
function namedPlaces({ tools, outcome, cwd, observations, home }: LearnedTurn): Map<string, NamedPlace> {
  const places = new Map<string, NamedPlace>();

  function add(path: string, provenance: NamedPlace["provenance"], usedTool: string): void {
    const locator = isPathLocator(path) ? toHomeLocator(path.replace(/(?<![\\/])[\\/]+$/, ""), home) : "";
    if (!isLearnablePath(locator)) return;
    const tool = usedTool === locateTool ? undefined : usedTool;
    const place = places.get(locator);
    if (!place) places.set(locator, { locator, provenance, tool });
    else if (provenance === "used" && place.provenance === "observed") {
      places.set(locator, { locator, provenance, tool: tool ?? place.tool });
    } else place.tool ??= tool;
  }

  if (cwd && tools.includes("run_command") && isSuccessful({ outcome })) add(cwd, "used", "run_command");
  for (const call of observations) {
    const { tool, cwd: folder, ok, output } = call;
    const use = ok && actingTools.has(tool) ? "used" : "observed";
    if (folder && ok) add(folder, use, tool);
    for (const path of pathsOfCall(call)) add(path, use, tool);
    if (ok) for (const path of pathsInText(output)) add(path, "observed", tool);
  }
  return places;
}

function placeAt(place: NamedPlace, home: string, probe: PathProbe): DestinationNote | null {
  const { exists, dir, repo, worktree } = probe(fromHomeLocator(place.locator, home));
  if (!exists) return null;
  const labels = [locatorBaseName(place.locator), ...(worktree ? ["worktree"] : [])];
  return { ...place, kind: repo ? "repo" : dir ? "dir" : "file", labels };
}

export interface RepoParents {
  /** Default: the parents of all known repositories. */
  parents?: readonly string[];
  intent?: string;
}

/** Remembers the folders that hold several repositories. */
export function promoteRepoParents(
  store: MemoryStore,
  { parents, intent }: RepoParents,
  {
    now,
    max = Number.POSITIVE_INFINITY,
    onlyMissing = false,
  }: { now: number; max?: number; onlyMissing?: boolean },
): DestinationRecord[] {
  const counts = new Map<string, number>();
  for (const { kind, locator } of listDestinations(store)) {
    const parent = kind === "repo" ? locatorParent(locator) : null;
    if (parent) counts.set(parent, (counts.get(parent) ?? 0) + 1);
  }
  const written: DestinationRecord[] = [];
  for (const locator of new Set(parents ?? counts.keys())) {
    if (written.length >= max) break;
    if ((counts.get(locator) ?? 0) < 2 || !isLearnablePath(locator)) continue;
    if (onlyMissing && getDestination(store, locator)) continue;
    const note = { locator, kind: "dir", labels: [locatorBaseName(locator)], intent } as const;
    const record = upsertDestination(store, note, now);
    if (record) written.push(record);
  }
  return written;
}
