/** The user's toolbelts and the tools that were seen so far, kept in one file. Each change is written at once. */

import { isRecord } from "../../../common/records.ts";
import type { Toolbelt } from "../../../common/tools/toolbelts.ts";
import { takeJsonFile, writeJsonFile } from "../../core/files/jsonFile.ts";
import {
  defaultToolbeltId,
  isToolbeltId,
  isToolName,
  maxSeenTools,
  maxToolbelts,
  maxToolsOnBelt,
  normalizeToolbelts,
  ToolbeltError,
  type ToolbeltsFile,
  toolbeltName,
  toolNamesOf,
} from "./toolbeltRecords.ts";

/** Above this, tools that are gone are forgotten, the oldest first. */
const manySeenTools = 2000;
/**
 * Ends the search for an id, which would otherwise never stop if each try met a taken one.
 */
const idTries = 64;

export class ToolbeltStore {
  readonly #file: string;
  readonly #now: () => number;
  readonly #random: () => number;
  /**
   * Replaced as a whole at each change and never altered in place, so a list handed out earlier
   * stays as it was.
   */
  #state: ToolbeltsFile;

  constructor(
    file: string,
    { now = Date.now, random = Math.random }: { now?: () => number; random?: () => number } = {},
  ) {
    if (!file) throw new Error("ToolbeltStore requires a file");
    this.#file = file;
    this.#now = now;
    this.#random = random;
    // Anything but an object counts as nothing stored. A default toolbelt added on the next line
    // reaches the file only with the first change.
    const stored = takeJsonFile(file, (value) => (isRecord(value) ? value : undefined));
    this.#state = normalizeToolbelts(stored, now());
  }

  list(): readonly Toolbelt[] {
    return this.#state.toolbelts;
  }

  /** What pages send is looked at here. Throws a `ToolbeltError` for what can't be, as all below do. */
  create(name: unknown, tools: unknown = []): Toolbelt {
    // Read once, so that the id and both times come from the same moment.
    const now = this.#now();
    const fields = { name: checkedName(name), tools: checkedTools(tools) };
    const { toolbelts } = this.#state;
    // The default toolbelt counts too, so at most 99 can be made beside it.
    if (toolbelts.length >= maxToolbelts) {
      throw new ToolbeltError("too-many-toolbelts", `at most ${maxToolbelts} toolbelts`);
    }
    const toolbelt = { id: this.#freeId(now), ...fields, createdAt: now, updatedAt: now };
    this.#save({ toolbelts: [...toolbelts, toolbelt] });
    return toolbelt;
  }

  rename(id: unknown, name: unknown): Toolbelt {
    // The name is checked before the toolbelt is looked up, so a blank name is what gets reported
    // even if the id is wrong as well.
    const cleaned = checkedName(name);
    return this.#change(this.#found(id), { name: cleaned });
  }

  remove(id: unknown): Toolbelt {
    const toolbelt = this.#found(id);
    if (toolbelt.id === defaultToolbeltId) {
      throw new ToolbeltError("default-toolbelt-permanent", "the default toolbelt cannot be deleted");
    }
    // Compares objects, which works because `#found` returns the very one in the current state.
    this.#save({ toolbelts: this.#state.toolbelts.filter((other) => other !== toolbelt) });
    return toolbelt;
  }

  addTool(id: unknown, tool: unknown): Toolbelt {
    const name = checkedTool(tool);
    const toolbelt = this.#found(id);
    const { tools } = toolbelt;
    // A tool that is already there changes nothing: no file is written, the time of change stays,
    // and a full toolbelt doesn't throw.
    if (tools.includes(name)) return toolbelt;
    return this.#change(toolbelt, { tools: withinLimit([...tools, name]) });
  }

  removeTool(id: unknown, tool: unknown): Toolbelt {
    const name = checkedTool(tool);
    const toolbelt = this.#found(id);
    const tools = toolbelt.tools.filter((other) => other !== name);
    // An equal length means that the tool wasn't there, so nothing is written.
    return tools.length === toolbelt.tools.length ? toolbelt : this.#change(toolbelt, { tools });
  }

  reorder(id: unknown, order: unknown): Toolbelt {
    const tools = checkedTools(order);
    const toolbelt = this.#found(id);
    // Neither list has duplicates, as `checkedTools` and the stored toolbelt both exclude them.
    // Equal length and every name found therefore mean the same set: for c and b, the order b, c
    // passes, while b alone or b, d fails.
    const isSame =
      tools.length === toolbelt.tools.length && tools.every((tool) => toolbelt.tools.includes(tool));
    if (!isSame) {
      throw new ToolbeltError("invalid-reorder", "reorder must list exactly the toolbelt's current tools");
    }
    return this.#change(toolbelt, { tools });
  }

  askOnInstall(): boolean {
    return this.#state.askOnInstall;
  }

  setAskOnInstall(askOnInstall: boolean): void {
    this.#save({ askOnInstall });
  }

  /**
   * Remembers the tools that exist, and returns the new ones. The first time all are new, and none is worth telling.
   */
  observeTools(names: readonly string[]): string[] {
    const present = toolNamesOf(names);
    const { seenTools } = this.#state;
    const seen = new Set(seenTools);
    const added = present.filter((name) => !seen.has(name));
    // Nothing is written or forgotten unless a new tool comes, so tools that are gone can stay for
    // long. An empty first call also leaves the list empty, and the next call still counts as the
    // first.
    if (added.length === 0) return [];
    const all = [...seenTools, ...added];
    const here = new Set(present);
    const gone = all.filter((name) => !here.has(name));
    // Takes as many as are above the limit, but only from tools that are gone. With 1995 seen and
    // 10 added there are 2005, so up to 5 are forgotten, and they count as new if they return.
    const forgotten = new Set(gone.slice(0, Math.max(0, all.length - manySeenTools)));
    // Tools that are present can keep the list above `manySeenTools`. The last cut then limits it
    // and drops the oldest, present or not.
    this.#save({ seenTools: all.filter((name) => !forgotten.has(name)).slice(-maxSeenTools) });
    // This is still the list from before the save, so it is empty only the first time.
    return seenTools.length === 0 ? [] : added;
  }

  /**
   * Tells a malformed id from one that is well formed but unknown, each with a code of its own.
   */
  #found(id: unknown): Toolbelt {
    if (!isToolbeltId(id)) {
      throw new ToolbeltError("invalid-toolbelt-id", `invalid toolbelt id: ${JSON.stringify(id)}`);
    }
    const toolbelt = this.#state.toolbelts.find((other) => other.id === id);
    if (!toolbelt) throw new ToolbeltError("toolbelt-not-found", `no toolbelt ${JSON.stringify(id)}`);
    return toolbelt;
  }

  /**
   * Joins the time and four random digits, both in base 36. Each try moves the time on by one, so
   * another id comes up even if the random part repeats.
   */
  #freeId(now: number): string {
    for (let n = 0; n < idTries; n++) {
      const time = Math.abs(Math.floor(now) + n).toString(36);
      // The product stays below 36 to the power of 4, so there are at most four digits. A chance
      // of 0.5 gives `i000`, and small values are filled up with zeros.
      const end = Math.floor(this.#random() * 36 ** 4).toString(36);
      const id = `tb_${time}${end.padStart(4, "0").slice(-4)}`.slice(0, 35);
      if (!this.#state.toolbelts.some((toolbelt) => toolbelt.id === id)) return id;
    }
    throw new ToolbeltError("toolbelt-id-exhausted", "could not mint a free toolbelt id");
  }

  /**
   * Puts the changed toolbelt in the place of the old one, so the order stays. `toolbelt` must be
   * the object from the current state: a copy would match nothing, and the change would be lost
   * without an error.
   */
  #change(toolbelt: Toolbelt, fields: Partial<Pick<Toolbelt, "name" | "tools">>): Toolbelt {
    const next = { ...toolbelt, ...fields, updatedAt: this.#now() };
    this.#save({ toolbelts: this.#state.toolbelts.map((other) => (other === toolbelt ? next : other)) });
    return next;
  }

  #save(changes: Partial<ToolbeltsFile>): void {
    const next = { ...this.#state, ...changes };
    // Written before the state is replaced: if writing throws, the store still holds what it held
    // before, and the caller sees the error.
    writeJsonFile(this.#file, { schemaVersion: 1, ...next });
    this.#state = next;
  }
}

function checkedName(value: unknown): string {
  const name = toolbeltName(value);
  if (!name) throw new ToolbeltError("invalid-toolbelt-name", "a toolbelt needs a name");
  return name;
}

function checkedTool(value: unknown): string {
  if (isToolName(value)) return value;
  throw new ToolbeltError("invalid-tool-name", `invalid tool name: ${JSON.stringify(value)}`);
}

/**
 * Throws at the first invalid name, where `toolNamesOf` would just drop it. Duplicates go before
 * the limit is checked, so 201 names with one repeated still fit.
 */
function checkedTools(value: unknown): string[] {
  if (!Array.isArray(value)) {
    // `typeof null` is "object", which would make the message misleading.
    const type = value === null ? "null" : typeof value;
    throw new ToolbeltError("invalid-tool-name", `expected a list of tool names, got ${type}`);
  }
  return withinLimit([...new Set(value.map(checkedTool))]);
}

function withinLimit(tools: string[]): string[] {
  if (tools.length <= maxToolsOnBelt) return tools;
  throw new ToolbeltError("toolbelt-full", `a toolbelt holds at most ${maxToolsOnBelt} tools`);
}
