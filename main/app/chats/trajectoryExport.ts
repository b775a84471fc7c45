/** Writes a session's course to a report file, or to a folder with its screenshot beside it. */
import { randomUUID } from "node:crypto";
import { chmod, lstat, mkdir, rm, stat, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import type { StoredEvent } from "../../../common/sessions/sessionEvent.ts";
import type { TraceIntegrity } from "../../../common/sessions/traceIntegrity.ts";
import { atomicWriteFile } from "../../core/files/atomicWrite.ts";
import { buildIncidentReport } from "../../core/sessions/trace/incidentReport.ts";
import { type BundleArtifactEntry, omittedScreenshot, readScreenshotArtifact } from "./screenshotArtifact.ts";

/**
 * Bounds the search for a free name, so an id source that repeats itself ends in an error and not
 * in an endless loop.
 */
const maxNames = 100;

/**
 * What one export needs. The path names the report file itself, or with artifacts the folder to
 * make, which must not exist yet.
 */
export interface TrajectoryExport {
  events: readonly StoredEvent[];
  integrity: TraceIntegrity;
  sessionId: string;
  filePath: string;
  /**
   * Without a path the screenshot is reported as "unavailable", and the export goes on.
   */
  screenshotPath?: string | null;
  /**
   * Needed only when artifacts are included and there is a screenshot path; the export then throws
   * without it.
   */
  artifactRoot?: string;
  /** Makes a folder with the screenshot, which may show anything. */
  includeArtifacts?: boolean;
  /**
   * Defaults to the present moment as an ISO string.
   */
  exportedAt?: string;
}

/**
 * Tells what was written. The file name is the last part of the path, and the integrity is the
 * status in the finished report, or "unverifiable" where that isn't a string.
 */
export interface TrajectoryExportResult {
  ok: true;
  canceled: false;
  fileName: string;
  screenshotIncluded: boolean;
  integrity: string;
}

/** A new name in the user's documents. */
export async function chooseExportPath(
  documents: string,
  sessionId: string,
  { bundle = false, uuid = randomUUID }: { bundle?: boolean; uuid?: () => string } = {},
): Promise<string> {
  const folder = join(documents, "Morvane Mivo exports");
  await mkdir(folder, { recursive: true });
  // Creating the folder recursively leaves one that exists as it is, so the mode is set separately
  // to keep old and new ones to their owner.
  await chmod(folder, 0o700);
  for (let tries = 0; tries < maxNames; tries++) {
    const path = join(folder, `morvane-trajectory-${sessionId}-${uuid()}${bundle ? ".bundle" : ".json"}`);
    try {
      // Looks at the entry itself, so a link whose target is gone still counts as a taken name.
      await lstat(path);
    } catch (error) {
      // Only a missing entry means that the name is free. Another failure, such as a denied
      // access, says nothing about that and is passed on.
      if ((error as NodeJS.ErrnoException).code === "ENOENT") return path;
      throw error;
    }
  }
  throw new Error("Could not choose a unique trajectory export destination.");
}

/**
 * Reads the screenshot first, because the report contains its record and because a failure there
 * then leaves nothing written. The report next goes into a bundle folder or into a single file
 * that only its owner may read.
 */
export async function writeTrajectoryExport(request: TrajectoryExport): Promise<TrajectoryExportResult> {
  const { events, integrity, sessionId, filePath, includeArtifacts = false } = request;
  const { exportedAt = new Date().toISOString() } = request;
  if (!filePath) throw new Error("An export destination is required.");
  const { record, artifact, bytes } = await screenshotOf(request);
  const report = buildIncidentReport(events, { sessionId, exportedAt, screenshot: record, integrity });
  if (includeArtifacts) await writeBundle(filePath, report, artifact, bytes);
  else await atomicWriteFile(filePath, jsonText(report), { mode: 0o600 });
  const { status } = report.integrity;
  return {
    ok: true,
    canceled: false,
    fileName: basename(filePath),
    screenshotIncluded: record.included,
    integrity: typeof status === "string" ? status : "unverifiable",
  };
}

/** What the report tells of the session's screenshot. */
type ExportScreenshotRecord =
  | (Pick<
      Extract<BundleArtifactEntry, { included: true }>,
      "included" | "sizeBytes" | "sha256" | "inclusionReason"
    > & { path: string })
  | { included: false; reason: string; availableLocally?: true; sizeBytes?: number };

/**
 * Lists what belongs to a bundle. The screenshot has its entry even when it was left out, with the
 * reason.
 */
interface TrajectoryBundleManifest {
  schemaVersion: 1;
  kind: "morvane_trajectory_incident_bundle";
  report: "trajectory.json";
  artifacts: BundleArtifactEntry[];
}

/**
 * One screenshot in three forms: the record goes into the report, the artifact into the manifest,
 * and the bytes into a file of their own.
 */
interface ExportScreenshot {
  record: ExportScreenshotRecord;
  artifact: BundleArtifactEntry;
  bytes: Buffer | null;
}

/**
 * Decides between three outcomes: no usable screenshot, one that is only mentioned, and one that
 * is read for a bundle. Its bytes are read in the last case only.
 */
async function screenshotOf({
  screenshotPath,
  artifactRoot,
  includeArtifacts,
}: TrajectoryExport): Promise<ExportScreenshot> {
  const none: ExportScreenshot = {
    record: { included: false, reason: "unavailable" },
    artifact: omittedScreenshot("unavailable"),
    bytes: null,
  };
  if (!screenshotPath) return none;
  if (!includeArtifacts) {
    // A failed lookup counts as no screenshot, so a plain report doesn't fail over it.
    const stats = await stat(screenshotPath).catch(() => null);
    if (!stats?.isFile()) return none;
    const reason = "redaction_boundary";
    // The artifact and the bytes stay those of a missing screenshot. Nothing uses them here, as a
    // plain report has no manifest.
    return { ...none, record: { included: false, reason, availableLocally: true, sizeBytes: stats.size } };
  }
  if (!artifactRoot) throw new Error("An artifact root is required for a bundle export.");
  const { entry: artifact, bytes } = await readScreenshotArtifact(screenshotPath, artifactRoot);
  if (artifact.included) {
    const { relativePath: path, sizeBytes, sha256, inclusionReason } = artifact;
    return { record: { included: true, path, sizeBytes, sha256, inclusionReason }, artifact, bytes };
  }
  const { omissionReason: reason, sizeBytes } = artifact;
  // An unknown size is left out of the record instead of being written as null, while a size of 0
  // would stay.
  return { record: { included: false, reason, ...(sizeBytes !== null && { sizeBytes }) }, artifact, bytes };
}

async function writeBundle(
  folder: string,
  report: object,
  artifact: BundleArtifactEntry,
  bytes: Buffer | null,
): Promise<void> {
  // Stands before the try on purpose: if the folder already exists this throws, and the cleanup
  // below must not delete what another export put there.
  await makePrivateFolder(folder);
  try {
    await fillBundle(folder, report, artifact, bytes);
  } catch (error) {
    // A part of an export would pass for all of it.
    await rm(folder, { recursive: true, force: true });
    throw error;
  }
}

async function fillBundle(
  folder: string,
  report: object,
  artifact: BundleArtifactEntry,
  bytes: Buffer | null,
): Promise<void> {
  if (bytes && artifact.included) {
    const path = join(folder, artifact.relativePath);
    // Makes one level only, so the relative path must be exactly one folder deep, as in
    // "artifacts/screenshot.png".
    await makePrivateFolder(dirname(path));
    await writeFile(path, bytes, { mode: 0o600 });
  }
  const manifest: TrajectoryBundleManifest = {
    schemaVersion: 1,
    kind: "morvane_trajectory_incident_bundle",
    report: "trajectory.json",
    artifacts: [artifact],
  };
  await atomicWriteFile(join(folder, "trajectory.json"), jsonText(report), { mode: 0o600 });
  // Comes last, so that the report and the screenshot it refers to are already in place.
  await atomicWriteFile(join(folder, "manifest.json"), jsonText(manifest), { mode: 0o600 });
}

/** Fails for a folder that exists: nothing of another export may be mixed in. */
async function makePrivateFolder(path: string): Promise<void> {
  // The mode given here is narrowed by the process's umask; the chmod that follows sets it
  // exactly.
  await mkdir(path, { mode: 0o700 });
  await chmod(path, 0o700);
}

const jsonText = (value: unknown) => `${JSON.stringify(value, null, 2)}\n`;
