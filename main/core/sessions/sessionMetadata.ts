/** What is noted of a session beside its log, such as its title: a small file that is replaced whole. */
import fs from "node:fs";
import { dirname } from "node:path";
import { isRecord, textOf, trimmed } from "../../../common/records.ts";
import { atomicWriteFileSync } from "../files/atomicWrite.ts";
import { clipTitle, type SessionMeta } from "./sessionList.ts";

const maxDeniedApprovals = 200;
const maxTitleCharacters = 120;
const maxModelCharacters = 200;

/** The part of the session store that reads and writes these notes. */
export abstract class SessionMetadata {
  /** Null while nothing may be kept of the session; throws for what is no session's id. */
  protected abstract metaPath(id: string): string | null;
  protected abstract onMetaChanged(id: string): void;

  /** Empty when there is nothing that can be read. */
  metadata(id: string): SessionMeta {
    try {
      const path = this.metaPath(id);
      const meta: unknown = path && JSON.parse(fs.readFileSync(path, "utf8"));
      return isRecord(meta) ? meta : {};
    } catch {
      return {};
    }
  }

  /** Calls that the user denied in this session, oldest first. */
  deniedApprovals(id: string): string[] {
    const { deniedApprovals } = this.metadata(id);
    return Array.isArray(deniedApprovals)
      ? deniedApprovals.filter((key) => typeof key === "string" && key)
      : [];
  }

  rememberDeniedApproval(id: string, key: unknown): string[] {
    const known = this.deniedApprovals(id);
    if (typeof key !== "string" || !key) return known;
    const deniedApprovals = [...known.filter((other) => other !== key), key].slice(-maxDeniedApprovals);
    this.updateMeta(id, { deniedApprovals });
    return deniedApprovals;
  }

  markUnread(id: string): void {
    this.updateMeta(id, { unread: true });
  }

  markViewed(id: string): void {
    this.updateMeta(id, { unread: false });
  }

  rememberProject(id: string, { path, label }: { path?: unknown; label?: unknown }): void {
    const folder = textOf(path).trim();
    this.updateMeta(id, { project: folder ? { path: folder, label: textOf(label) || folder } : null });
  }

  archive(id: string): void {
    this.updateMeta(id, { archived: true, unread: false });
  }

  unarchive(id: string): void {
    this.updateMeta(id, { archived: false });
  }

  /** Answers what was stored. */
  setModel(id: string, model: unknown): string {
    if (!this.#isKept(id)) return "";
    const name = clipModelName(model);
    this.updateMeta(id, { model: name });
    return name;
  }

  model(id: string): string {
    return textOf(this.metadata(id).model);
  }

  /** The one that the user picked; empty for none. */
  setFolder(id: string, folder: string): void {
    if (this.#isKept(id)) this.updateMeta(id, { folder });
  }

  folder(id: string): string {
    return textOf(this.metadata(id).folder);
  }

  rename(id: string, title: unknown): string {
    const text = clipTitle(textOf(title).trim(), maxTitleCharacters);
    this.updateMeta(id, { title: text });
    return text;
  }

  #isKept(id: string): boolean {
    const path = this.metaPath(id);
    return path !== null && fs.existsSync(dirname(path));
  }

  /** Fails when the session's folder is gone. */
  protected updateMeta(id: string, changes: SessionMeta): void {
    const path = this.metaPath(id);
    if (!path) return;
    atomicWriteFileSync(path, `${JSON.stringify({ ...this.metadata(id), ...changes })}\n`);
    this.onMetaChanged(id);
  }
}

export function clipModelName(model: unknown): string {
  return trimmed(model).slice(0, maxModelCharacters);
}
