/** A small delivered document that tunes the tools: more guidance, remedies and danger, never less care. */
import { isRecord, textOf, type UnknownRecord } from "../../../common/records.ts";
import { shortField } from "../../../common/text/text.ts";
import { compareVersions } from "../../../common/text/versions.ts";
import { type DangerPhrase, setGateOverrides } from "../commands/commandClassification.ts";

export interface SafetyPack {
  format: 1;
  revision: number;
  issuedAt: string;
  /** Notes added to the descriptions of tools. */
  guidance: { tool: string; note: string }[];
  /** Advice added to failures that hold a phrase. */
  remedies: { tool: string; when: string; say: string }[];
  dangerPhrases: DangerPhrase[];
  /** Safe commands that are safe no longer. */
  suspendAllowlist: string[];
}

const emptyPack: SafetyPack = {
  format: 1,
  revision: 0,
  issuedAt: "",
  guidance: [],
  remedies: [],
  dangerPhrases: [],
  suspendAllowlist: [],
};

let current = emptyPack;

export function parseSafetyPack(
  document: unknown,
  { appVersion = "" }: { appVersion?: string } = {},
): { pack: SafetyPack | null; error: string } {
  const refused = (error: string) => ({ pack: null, error });
  if (!isRecord(document)) return refused("pack is not an object");
  if (Number(document.format) !== 1) return refused(`unsupported pack format ${textOf(document.format)}`);
  const revision = document.revision === null ? Number.NaN : Number(document.revision);
  if (!Number.isFinite(revision) || revision < 0) return refused("pack revision is not a number");
  const least = shortField(document.minAppVersion, 32);
  const most = shortField(document.maxAppVersion, 32);
  if (appVersion && least && compareVersions(appVersion, least) < 0)
    return refused(`pack needs Mivo ${least} or newer`);
  if (appVersion && most && compareVersions(appVersion, most) > 0)
    return refused(`pack applies to Mivo ${most} and older`);
  const suspended = Array.isArray(document.suspendAllowlist) ? document.suspendAllowlist.slice(0, 250) : [];
  return {
    error: "",
    pack: {
      format: 1,
      revision,
      issuedAt: shortField(document.issuedAt, 40),
      guidance: entries(document.guidance, 250, { tool: 65, note: 600 }),
      remedies: entries(document.remedies, 500, { tool: 65, when: 120, say: 600 }),
      dangerPhrases: entries(document.dangerPhrases, 500, { phrase: 120, why: 120 }),
      suspendAllowlist: suspended.map((key) => shortField(key, 120)).filter(Boolean),
    },
  };
}

/** Makes a pack current, or none; the command gate follows at once. */
export function installSafetyPack(pack: SafetyPack | null): SafetyPack {
  current = pack ?? emptyPack;
  setGateOverrides(current);
  return current;
}

export function toolGuidance(tool: string): string {
  return current.guidance
    .filter((entry) => entry.tool === tool)
    .map(({ note }) => note)
    .join(" ");
}

/** The advice for a failure, or empty. */
export function toolRemedy(tool: string, failure: string): string {
  const text = failure.toLowerCase();
  if (!text) return "";
  return (
    current.remedies.find((entry) => entry.tool === tool && text.includes(entry.when.toLowerCase()))?.say ??
    ""
  );
}

/** The records of a list whose fields, cleaned and cut to their lengths, are all there. */
function entries<Field extends string>(
  value: unknown,
  most: number,
  fields: Record<Field, number>,
): Record<Field, string>[] {
  const names = Object.keys(fields) as Field[];
  const read = (item: UnknownRecord) =>
    Object.fromEntries(names.map((name) => [name, shortField(item[name], fields[name])])) as Record<
      Field,
      string
    >;
  const isWhole = (item: Record<Field, string>) =>
    names.every((name) => (name === "tool" ? /^[\w.:-]{1,64}$/ : /./s).test(item[name]));
  return (Array.isArray(value) ? value : []).filter(isRecord).slice(0, most).map(read).filter(isWhole);
}
