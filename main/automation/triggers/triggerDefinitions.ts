/** Reads triggers as they are stored or typed, and puts one into a list. */
import {
  errorText,
  isOneOf,
  isRecord,
  oneOf,
  textOf,
  trimmed,
  type UnknownRecord,
} from "../../../common/records.ts";
import {
  type Trigger,
  triggerCaptures,
  triggerDisplays,
  triggerInputs,
} from "../../../common/triggers/trigger.ts";

/**
 * A longer name refuses the whole entry, while a longer icon is only dropped.
 */
const maxNameCharacters = 60;
const maxIconCharacters = 8;

export interface ParsedTriggers {
  triggers: Trigger[];
  /** Why an entry was left out, and what was dropped of the others. */
  errors: string[];
}

export interface ParseOptions {
  /**
   * Milliseconds from which missing ids are made; the same value gives the same ids.
   */
  now?: number;
  /** A synced definition has nothing that belongs to one device. */
  shape?: "local" | "synced";
}

/**
 * An id of any other form counts as none: parseEntry makes a new one, and saveTrigger takes the
 * definition for a new trigger.
 */
export function isTriggerId(value: unknown): value is string {
  return typeof value === "string" && /^tr_[a-z0-9]{6,}$/.test(value);
}

/** From a JSON text, one definition or a list of them. Never fails. */
export function parseTriggers(
  given: unknown,
  { now = Date.now(), shape = "local" }: ParseOptions = {},
): ParsedTriggers {
  const { entries, errors } = readEntries(given);
  let generated = 0;
  const triggers = entries.flatMap((entry) => {
    // The id is made only once an entry has passed all checks and has no valid id, so refused
    // entries use up no number. Two entries without ids get now + 0 and now + 1.
    const parsed = parseEntry(entry, shape, () => generatedId(now, generated++));
    errors.push(...parsed.notes);
    // An empty array vanishes in flatMap, so a refused entry leaves only its note.
    return parsed.trigger ?? [];
  });
  return { triggers, errors };
}

export interface SavedTrigger extends ParsedTriggers {
  ok: boolean;
  /**
   * The trigger as it stands in the list, with its final id; null when refused.
   */
  saved: Trigger | null;
}

/** Replaces the trigger with the same id, or adds it. Not ok: the list is as it was. */
export function saveTrigger(
  current: readonly Trigger[],
  definition: unknown,
  { now = Date.now() } = {},
): SavedTrigger {
  const refuse = (...errors: string[]) => ({ ok: false, errors, triggers: [...current], saved: null });
  // Read here first, so that unreadable input and a wrong number of entries are refused before
  // anything is parsed. Blank text is no error to readEntries and ends as "got 0" below.
  const { entries, errors } = readEntries(definition);
  if (errors.length > 0) return refuse(...errors);
  if (entries.length !== 1) return refuse(`expected exactly one trigger to save, got ${entries.length}`);
  const parsed = parseTriggers(entries, { now });
  const [trigger] = parsed.triggers;
  if (!trigger) return refuse(...(parsed.errors.length > 0 ? parsed.errors : ["trigger could not be saved"]));
  // This must look at the definition as given, because the parsed trigger has an id in either
  // case. A valid id that the list doesn't know is kept, and the trigger is appended.
  const isNew = !(isRecord(entries[0]) && isTriggerId(entries[0].id));
  const saved = isNew ? { ...trigger, id: freeId(trigger.id, current, now) } : trigger;
  const isKnown = current.some(({ id }) => id === saved.id);
  // A replaced trigger keeps its place but none of its old values: fields missing from the
  // definition take their defaults.
  const triggers = isKnown ? current.map((one) => (one.id === saved.id ? saved : one)) : [...current, saved];
  // Errors may be filled here too, with what was dropped from the saved trigger.
  return { ok: true, errors: parsed.errors, triggers, saved };
}

/** Marks a managed entry whose definition has no id of its own: it is known by its content. */
export interface ManagedTrigger extends Partial<Trigger> {
  __managedIdless?: true;
}

/** The user's own entries, without those that are managed elsewhere. */
export function excludeManagedEntries<Entry extends object>(
  own: readonly Entry[],
  managed: readonly ManagedTrigger[],
): Entry[] {
  const ids = new Set(managed.flatMap(({ id }) => id ?? []));
  // Marked entries match by content even if the user's copy has an id. Entries without id and mark
  // match only copies that have no id either.
  const marked = new Set(managed.filter((entry) => entry.__managedIdless).map(contentKey));
  const unmarked = new Set(
    managed.filter((entry) => !entry.__managedIdless && entry.id === undefined).map(contentKey),
  );
  return own.filter((entry) => {
    const id = "id" in entry ? entry.id : undefined;
    const key = contentKey(entry);
    if (typeof id === "string") return !ids.has(id) && !marked.has(key);
    return !marked.has(key) && !unmarked.has(key);
  });
}

function contentKey(entry: object): string {
  // The id and the mark must not count, or a copy that was given an id would never match. Fields
  // are written in their own order, so equal content in another order gives another key.
  const { id: _, __managedIdless: __, ...content } = entry as UnknownRecord;
  return JSON.stringify(content);
}

/** The definitions as they were given, each still to be read. */
export function readEntries(given: unknown): { entries: unknown[]; errors: string[] } {
  let value = given;
  if (typeof given === "string") {
    // Blank text means an empty list, just as null and undefined do below.
    if (!given.trim()) return { entries: [], errors: [] };
    try {
      value = JSON.parse(given);
    } catch (error) {
      return { entries: [], errors: [`invalid JSON: ${errorText(error)}`] };
    }
  }
  if (value === null || value === undefined) return { entries: [], errors: [] };
  // The elements are not looked at here; parseEntry judges each one.
  if (Array.isArray(value)) return { entries: value, errors: [] };
  if (isRecord(value)) return { entries: [value], errors: [] };
  return { entries: [], errors: [`expected an array of triggers, got ${typeof value}`] };
}

function parseEntry(
  entry: unknown,
  shape: ParseOptions["shape"],
  newId: () => string,
): { trigger?: Trigger; notes: string[] } {
  const skip = (note: string) => ({ notes: [note] });
  if (!isRecord(entry)) {
    const kind = entry === null ? "null" : Array.isArray(entry) ? "array" : typeof entry;
    return skip(`trigger entry must be an object, got ${kind}`);
  }
  const name = trimmed(entry.name);
  if (!name) return skip("trigger name is required and must be a non-empty string");
  if (name.length > maxNameCharacters) {
    const start = name.slice(0, maxNameCharacters);
    return skip(`${start}…: name must be ${maxNameCharacters} characters or fewer`);
  }
  const prompt = typeof entry.prompt === "string" ? entry.prompt : "";
  if (!prompt.trim()) return skip(`${name}: prompt is required and must be a non-empty string`);
  // One slot splits the prompt into two pieces, "{input} {input}" into three. More than one is
  // refused because an expansion has a single input range.
  if (prompt.split("{input}").length > 2) return skip(`${name}: prompt may contain {input} at most once`);
  const context = (Array.isArray(entry.context) ? entry.context : []).map(trimmed).filter(Boolean);
  // Expansion keeps only the text of a context line, not the place of a slot, so the user could
  // never fill one there.
  if (context.some((line) => line.includes("{input}"))) {
    return skip(`${name}: {input} is supported only in prompt, not standing context`);
  }

  const notes: string[] = [];
  // Spreading counts code points, so an emoji made of two UTF-16 units counts as one.
  const icon =
    typeof entry.icon === "string" && [...entry.icon].length <= maxIconCharacters ? entry.icon : "";
  // Only an icon that was given and can't be used is noted; a missing, null or empty one is
  // silent.
  if (!icon && entry.icon !== undefined && entry.icon !== null && entry.icon !== "") {
    notes.push(`${name}: icon must be a string of ${maxIconCharacters} characters or fewer — dropped`);
  }
  const deviceLocalText = (field: "hotkey" | "cwd") => {
    const text = trimmed(entry[field]);
    if (!text || shape !== "synced") return text;
    notes.push(`${name}: ${field} is device-local and was dropped from the synced definition`);
    return "";
  };
  const [hotkey, cwd] = [deviceLocalText("hotkey"), deviceLocalText("cwd")];
  const { tools, captures, model } = entry;
  // An empty list asks for nothing and gets no note. Tools never refuse the entry.
  if (tools !== undefined && tools !== null && !(Array.isArray(tools) && tools.length === 0)) {
    notes.push(`${name}: trigger tools are not supported in v1 — dropped`);
  }
  const captured: unknown[] = Array.isArray(captures) ? captures : [];
  if (captured.includes("selection")) {
    notes.push(`${name}: selection capture is not supported in v1 — dropped`);
  }
  // Built field by field, so unknown fields of the input don't get through. Only an explicit false
  // turns autoSend or pinned off. Captures lose duplicates and unknown kinds but keep their order.
  const trigger: Trigger = {
    id: isTriggerId(entry.id) ? entry.id : newId(),
    name,
    icon,
    hotkey,
    prompt,
    autoSend: entry.autoSend !== false,
    input: oneOf(entry.input, triggerInputs, "none"),
    cwd,
    context,
    captures: [...new Set(captured)].filter((kind) => isOneOf(kind, triggerCaptures)),
    display: oneOf(entry.display, triggerDisplays, "full"),
    model: textOf(typeof model === "string" ? model : "") || null,
    pinned: entry.pinned !== false,
  };
  return { trigger, notes };
}

function generatedId(now: number, count: number): string {
  // NaN or infinity would put letters into the id that isTriggerId refuses.
  const time = Number.isFinite(now) ? Math.floor(now) : 0;
  // Eight base 36 digits, padded with zeros: 1,700,000,000,000 with count 0 gives tr_loyw3v28,
  // with count 1 tr_loyw3v29.
  return `tr_${Math.abs(time + count)
    .toString(36)
    .padStart(8, "0")
    .slice(-8)}`;
}

function freeId(wanted: string, current: readonly Trigger[], now: number): string {
  const taken = new Set(current.map(({ id }) => id));
  let id = wanted;
  // Starts at 1, since parseTriggers has already used 0 for the wanted id.
  for (let count = 1; taken.has(id) && count <= 64; count++) id = generatedId(now, count);
  // If all those are taken, the id grows by a digit each round. It ends at the latest when the id
  // is longer than any in the list, and isTriggerId sets no upper length.
  for (let digit = 0; taken.has(id); digit++) id += digit.toString(36);
  return id;
}
