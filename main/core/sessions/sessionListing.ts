import fs from "node:fs";
import { join } from "node:path";
import { crossesOnce } from "../../../common/pages/wire.ts";
import type { StoredEvent } from "../../../common/sessions/sessionEvent.ts";
import type { SessionListRow } from "../../../common/sessions/sessionRecords.ts";
import { folderTime, logName, screenshotName } from "./sessionFolder.ts";
import { assertSessionId } from "./sessionId.ts";
import {
  type SessionListFacts,
  type SessionMeta,
  sessionListRow,
  unreadableSessionRow,
} from "./sessionList.ts";
import { type LogHead, readLogHead } from "./sessionLog.ts";

/** Makes the rows of the session list, and reads again only what has changed since the last time. */
export class SessionListing {
  /** Of sessions whose first prompt is known: from then on only the store changes these, and says so. */
  readonly #settled = new Map<string, { facts: SessionListFacts; row: SessionListRow }>();
  /** What the list needs of the other logs, with the size of the log that it was read from. */
  readonly #heads = new Map<string, { size: number; head: LogHead }>();

  /** Null for a folder without a log. */
  row(
    folder: string,
    { id, working, readMeta }: { id: string; working: boolean; readMeta: () => SessionMeta },
  ): SessionListRow | null {
    try {
      const settled = this.#settled.get(id);
      if (settled?.row.working === working) return settled.row;
      if (settled) return this.#settle({ ...settled.facts, working });
      const path = join(folder, logName);
      const log = fs.statSync(path, { throwIfNoEntry: false });
      if (!log?.isFile()) return null;
      assertSessionId(id);
      const hasImage = fs.existsSync(join(folder, screenshotName));
      const head = this.#head(id, path, log.size);
      const facts = { id, head, meta: readMeta(), hasImage, working };
      return head.prompt ? this.#settle(facts) : sessionListRow(facts);
    } catch (error) {
      return unreadableSessionRow(id, folderTime(folder), (error as Error).message);
    }
  }

  forget(id: string): void {
    this.#heads.delete(id);
    this.#settled.delete(id);
  }

  #settle(facts: SessionListFacts): SessionListRow {
    const row = crossesOnce(sessionListRow(facts));
    this.#settled.set(facts.id, { facts, row });
    return row;
  }

  #head(id: string, path: string, size: number): LogHead {
    const known = this.#heads.get(id);
    if (known?.size === size) return known.head;
    const { first, prompt } = readLogHead(path);
    const head = { first: first && withoutPicture(first), prompt };
    this.#heads.set(id, { size, head });
    return head;
  }
}

/** The first row of every session is kept; its picture would fill the memory. */
function withoutPicture({ screenshot: _, ...row }: StoredEvent): StoredEvent {
  return row as StoredEvent;
}
