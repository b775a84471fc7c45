/**
 * The user's routines, kept in one file, with a readable file of each beside it. What the user changes in those is read
 * back at the start and before anything is written.
 */
import { randomUUID } from "node:crypto";
import { mkdirSync, readFileSync, renameSync, rmSync, statSync } from "node:fs";
import { dirname, join } from "node:path";
import { isRecord } from "../../../../common/records.ts";
import type { Routine } from "../../../../common/routines/routine.ts";
import { atomicWriteFileSync } from "../../../core/files/atomicWrite.ts";
import { takeJsonFile, writeJsonFile } from "../../../core/files/jsonFile.ts";
import type { ToolFacts } from "../plan/routineCaution.ts";
import { normalizeRoutine, routineSchemaVersion } from "../plan/routineRecords.ts";
import {
  parseSkillFile,
  renderSkillFile,
  renderSkillsProfile,
  skillFileHash,
  skillFileNames,
  wholeProse,
} from "./skillFiles.ts";

const maxRoutines = 100;

export class RoutineStore {
  readonly skillsDir: string;
  readonly #file: string;
  readonly #now: () => number;
  #routines: readonly Routine[];
  #facts: ToolFacts | undefined;

  constructor({ file, now = Date.now }: { file: string; now?: () => number }) {
    this.#file = file;
    this.#now = now;
    this.skillsDir = join(dirname(file), "skills");
    this.#routines = this.load();
    try {
      this.syncSkillFiles();
    } catch {
      // They can be read all the same.
    }
  }

  /** As the file has them; one that can't be read is moved aside. */
  load(): Routine[] {
    const now = this.#now();
    const stored = takeJsonFile(this.#file, (value) => (isRecord(value) ? value.routines : undefined));
    const routines = new Map<string, Routine>();
    for (const entry of Array.isArray(stored) ? stored : []) {
      if (routines.size === maxRoutines) break;
      const routine = normalizeRoutine(entry, { now });
      if (routine && !routines.has(routine.id)) routines.set(routine.id, routine);
    }
    return [...routines.values()];
  }

  list(): readonly Routine[] {
    return this.#routines;
  }

  get(id: string): Routine | undefined {
    return this.#routines.find((routine) => routine.id === id);
  }

  /** Null for anything that isn't a routine, and for one too many. */
  save(raw: unknown, { id }: { id?: string } = {}): Routine | null {
    const now = this.#now();
    const given = normalizeRoutine(raw, { id, now });
    if (!given) return null;
    const before = this.get(given.id);
    const routines = this.#withEdits();
    const stored = routines.find((routine) => routine.id === given.id);
    const others = routines.filter((routine) => routine.id !== given.id);
    if (others.length >= maxRoutines) return null;
    const { fileHash: _, ...wanted } = before && stored ? withEditsOf(stored, before, given) : given;
    const isChanged = stored !== undefined && contentOf(wanted) !== contentOf(stored);
    const version = isChanged ? stored.version + 1 : Math.max(stored?.version ?? 1, wanted.version);
    const fileHash = isChanged ? undefined : stored?.fileHash;
    const createdAt = stored?.createdAt ?? wanted.createdAt;
    const saved = { ...wanted, version, createdAt, updatedAt: now, ...(fileHash && { fileHash }) };
    this.#commit([...others, saved], routines);
    return this.get(saved.id) ?? null;
  }

  delete(id: string): boolean {
    if (!this.get(id)) return false;
    const routines = this.#withEdits();
    this.#commit(
      routines.filter((routine) => routine.id !== id),
      routines,
    );
    return true;
  }

  /** What is known of the tools, for the overview. */
  attachProfileFacts(facts: ToolFacts): void {
    this.#facts = facts;
    this.#writeProfile();
  }

  /** Takes over what the user changed, and writes the files that are missing. */
  syncSkillFiles(): void {
    const routines = this.#withEdits();
    const names = skillFileNames(routines);
    const isWritten = ({ id, fileHash }: Routine) => fileHash && this.#skillFile(names.get(id)) !== null;
    if (routines !== this.#routines || !routines.every(isWritten)) this.#commit(routines, routines);
  }

  /** The routines with what the user changed in their files; the same list when that is nothing. */
  #withEdits(): readonly Routine[] {
    const names = skillFileNames(this.#routines);
    const routines = this.#routines.map((routine) => {
      const text = this.#skillFile(names.get(routine.id));
      if (text === null || !routine.fileHash || skillFileHash(text) === routine.fileHash) return routine;
      const edited = normalizeRoutine({ ...routine, ...parseSkillFile(text) }, { id: routine.id });
      if (!edited || contentOf(edited) === contentOf(routine)) return routine;
      return { ...edited, version: routine.version + 1, updatedAt: this.#now() };
    });
    return routines.some((routine, index) => routine !== this.#routines[index]) ? routines : this.#routines;
  }

  #skillFile(name = ""): string | null {
    const path = join(this.skillsDir, name);
    try {
      // A pipe or a device would never end.
      return statSync(path).isFile() ? readFileSync(path, "utf8") : null;
    } catch {
      return null;
    }
  }

  #commit(routines: readonly Routine[], before: readonly Routine[]): void {
    const written = this.#writeSkillFiles(routines, before);
    writeJsonFile(this.#file, { schemaVersion: routineSchemaVersion, routines: written });
    this.#routines = written;
    this.#writeProfile();
  }

  /** The routines with the hashes of their files; those that can't be written are tried again next time. */
  #writeSkillFiles(routines: readonly Routine[], before: readonly Routine[]): readonly Routine[] {
    const names = skillFileNames(routines);
    try {
      mkdirSync(this.skillsDir, { recursive: true, mode: 0o700 });
      const written = routines.map((routine) => {
        const name = names.get(routine.id) ?? "";
        const text = renderSkillFile(routine);
        const fileHash = skillFileHash(text);
        const found = this.#skillFile(name);
        if (routine.fileHash === fileHash && found === text) return routine;
        const prose = wholeProse(found ?? "");
        const isKept = !prose || [...this.#routines, ...routines].some((known) => known.prose === prose);
        const path = join(this.skillsDir, name);
        // What the user wrote is more than a routine holds, or was left by one that is gone.
        if (!isKept) renameSync(path, `${path}.replaced.${randomUUID()}`);
        atomicWriteFileSync(path, text);
        return { ...routine, fileHash };
      });
      const used = new Set(names.values());
      const oldNames = skillFileNames(before);
      for (const { id, fileHash } of before) {
        const name = oldNames.get(id) ?? "";
        const text = used.has(name) ? null : this.#skillFile(name);
        // What the user wrote into it since stays.
        if (text !== null && skillFileHash(text) === fileHash) rmSync(join(this.skillsDir, name));
      }
      return written;
    } catch {
      return routines;
    }
  }

  #writeProfile(): void {
    try {
      const profile = renderSkillsProfile(this.#routines, this.#facts);
      atomicWriteFileSync(join(dirname(this.#file), "skills.md"), profile);
    } catch {
      // It only tells of the routines, and is written again with the next change.
    }
  }
}

/** A record to be saved with what the user changed in the file since it was read, where the record left that alone. */
function withEditsOf(edited: Routine, before: Routine, given: Routine): Routine {
  return {
    ...given,
    ...(given.description === before.description && { description: edited.description }),
    ...(given.effortClass === before.effortClass && { effortClass: edited.effortClass }),
    ...(given.prose === before.prose && { prose: edited.prose }),
  };
}

/** What a new version is made for. */
function contentOf({
  name,
  description,
  prose,
  effortClass,
  steps,
  parameters,
  check,
}: Omit<Routine, "fileHash">): string {
  return JSON.stringify([name, description, prose, effortClass, steps, parameters, check]);
}
