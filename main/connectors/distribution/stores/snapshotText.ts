/**
 * The text of a stored catalog. A registry can list 15,000 servers, whose text takes a second to read or write: both go
 * a few servers at a time, and all else has its turn in between.
 */
import { createHash, randomUUID } from "node:crypto";
import { setImmediate as nextTurn } from "node:timers/promises";
import type { CatalogSnapshot } from "../../../../common/connectors/distribution.ts";
import { deepFreeze, isRecord } from "../../../../common/records.ts";

const pieceLength = 262_144;

/** What the text stands for; throws when it isn't JSON. The entries of the lists are frozen. */
export async function parseSnapshotText(text: Buffer): Promise<unknown> {
  const entries: unknown[] = [];
  /** The text with a number in the place of each entry. */
  let frame = "";
  let [at, pauseAt] = [0, pieceLength];
  for (;;) {
    const begin = text.indexOf(entryBegin, at);
    const end = begin < 0 ? -1 : text.indexOf(entryEnd, begin);
    if (end < 0) break;
    frame += `${text.toString("utf8", at, begin)} ${entries.length}`;
    at = end + entryEnd.length;
    entries.push(deepFreeze(JSON.parse(text.toString("utf8", begin, at))));
    if (at < pauseAt) continue;
    pauseAt = at + pieceLength;
    await nextTurn();
  }
  const stored: unknown = JSON.parse(frame + text.toString("utf8", at));
  const snapshot = isRecord(stored) && isRecord(stored.snapshot) ? stored.snapshot : {};
  for (const [name, list] of Object.entries(snapshot)) {
    if (!Array.isArray(list)) continue;
    snapshot[name] = list.map((entry) => (typeof entry === "number" ? entries[entry] : entry));
  }
  return stored;
}

/** By its indentation, an entry of one of the snapshot's lists; no text within it holds a line break. */
const entryBegin = "\n      {";
const entryEnd = "\n      }";

export async function* snapshotText(snapshot: CatalogSnapshot): AsyncGenerator<string> {
  const integrity = { algorithm: "sha256", digest: await snapshotDigest(snapshot) };
  const frame = JSON.stringify({ snapshot: withoutPackages(snapshot), integrity }, null, 2);
  const json = (offered: object) => JSON.stringify(offered, null, 2).replaceAll("\n", "\n      ");
  yield* filled(`${frame}\n`, snapshot.packages, json, ["[\n      ", ",\n      ", "\n    ]"]);
}

/** SHA-256 of the snapshot as JSON without blanks. */
export async function snapshotDigest(snapshot: CatalogSnapshot): Promise<string> {
  const hash = createHash("sha256");
  const frame = JSON.stringify(withoutPackages(snapshot));
  const pieces = filled(frame, snapshot.packages, JSON.stringify, ["[", ",", "]"]);
  for await (const piece of pieces) hash.update(piece);
  return hash.digest("hex");
}

/** Stands for the packages until their turn comes. */
const place = randomUUID();
const withoutPackages = (snapshot: CatalogSnapshot) => ({ ...snapshot, packages: place });

async function* filled(
  frame: string,
  packages: readonly object[],
  json: (offered: object) => string,
  [begin, between, end]: [string, string, string],
): AsyncGenerator<string> {
  const [before, after] = frame.split(`"${place}"`);
  if (packages.length === 0) {
    yield `${before}[]${after}`;
    return;
  }
  let piece = before + begin;
  for (const [at, offered] of packages.entries()) {
    piece += (at > 0 ? between : "") + json(offered);
    if (piece.length < pieceLength) continue;
    yield piece;
    piece = "";
    await nextTurn();
  }
  yield piece + end + after;
}
