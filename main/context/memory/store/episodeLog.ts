/** The log of finished turns, which only grows. Its newest part is kept in mind. */
import fs from "node:fs";
import { dirname } from "node:path";
import { parseJson } from "../../../../common/records.ts";
import { fileFingerprint } from "../../../core/files/fileFingerprint.ts";
import { endsInsideLine, linesFromEnd } from "../../../core/files/linesFromEnd.ts";
import { isAttendedEpisode, type MemoryEpisode, normalizeEpisode } from "../asks/memoryEpisode.ts";

/** How the row of an unwatched run ends. Such rows may be the vast majority. */
const unattendedEnd = '"unattended":true}';

export class EpisodeLog {
  readonly #path: string;
  #attended: { fingerprint: string; limit: number; episodes: readonly MemoryEpisode[] } | null = null;
  /** The file as the last write left it: ended by a line break. */
  #ended = "";

  constructor(path: string) {
    this.#path = path;
  }

  append(episode: MemoryEpisode): void {
    fs.mkdirSync(dirname(this.#path), { recursive: true });
    const before = this.#fingerprint();
    const torn = before !== this.#ended && endsInsideLine(this.#path);
    fs.appendFileSync(this.#path, `${torn ? "\n" : ""}${JSON.stringify(episode)}\n`, { mode: 0o600 });
    this.#ended = this.#fingerprint();
    if (this.#attended?.fingerprint !== before) return;
    const { limit, episodes } = this.#attended;
    const added = isAttendedEpisode(episode) ? [...episodes, episode].slice(-limit) : episodes;
    this.#attended = { fingerprint: this.#ended, limit, episodes: added };
  }

  newest(limit: number): MemoryEpisode[] {
    return this.#read(limit, () => true);
  }

  attended(limit: number): readonly MemoryEpisode[] {
    const fingerprint = this.#fingerprint();
    if (this.#attended?.fingerprint !== fingerprint || this.#attended.limit !== limit) {
      const episodes = this.#read(limit, isAttendedEpisode, (line) => !line.endsWith(unattendedEnd));
      this.#attended = { fingerprint, limit, episodes };
    }
    return this.#attended.episodes;
  }

  #read(
    limit: number,
    isWanted: (episode: MemoryEpisode) => boolean,
    mayBe: (line: string) => boolean = () => true,
  ): MemoryEpisode[] {
    const episodes: MemoryEpisode[] = [];
    if (limit < 1) return episodes;
    try {
      for (const line of linesFromEnd(this.#path)) {
        const episode = mayBe(line) ? normalizeEpisode(parseJson(line)) : null;
        if (!episode || !isWanted(episode)) continue;
        episodes.push(episode);
        if (episodes.length >= limit) break;
      }
    } catch {
      // Without a log there is nothing to remember.
    }
    return episodes.reverse();
  }

  /** Empty when there is no file, or none that can be looked at. */
  #fingerprint(): string {
    try {
      return fileFingerprint(this.#path)?.fingerprint ?? "";
    } catch {
      return "";
    }
  }
}
