/*
 * Runs the export against real files in a temporary folder. Before each test a session with one
 * event is stored and read back, and the result becomes the request that the tests pass on as it
 * is or copy with artifacts switched on. The session starts without a screenshot, so each test
 * puts in its place what it needs: a small file, an oversized one, a link or nothing. What was
 * written is then read back from the folder.
 */
import { createHash } from "node:crypto";
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { SessionStore } from "../../core/sessions/sessionStore.ts";
import { chooseExportPath, type TrajectoryExport, writeTrajectoryExport } from "./trajectoryExport.ts";

let folder: string;
let request: TrajectoryExport;

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), "mivo-export-"));
  const store = new SessionStore(join(folder, "sessions"));
  const sessionId = store.create();
  store.append(sessionId, { type: "user_prompt", text: "Hello" });
  const { trusted, integrity } = await store.readTrace(sessionId);
  request = {
    events: trusted,
    integrity,
    sessionId,
    filePath: join(folder, "out"),
    screenshotPath: store.screenshotPath(sessionId),
    artifactRoot: store.sessionDirectory(sessionId),
  };
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

const readJson = (...path: string[]) => JSON.parse(readFileSync(join(folder, ...path), "utf8"));

test("a report names the screenshot but never holds it", async () => {
  writeFileSync(request.screenshotPath as string, "png");
  expect(await writeTrajectoryExport(request)).toMatchObject({
    fileName: "out",
    screenshotIncluded: false,
    integrity: "verified",
  });
  expect(readJson("out").screenshot).toEqual({
    included: false,
    reason: "redaction_boundary",
    availableLocally: true,
    sizeBytes: 3,
  });
});

test("a bundle holds the screenshot and says what it is", async () => {
  writeFileSync(request.screenshotPath as string, "png");
  const bundle = { ...request, includeArtifacts: true };
  expect((await writeTrajectoryExport(bundle)).screenshotIncluded).toBe(true);
  // The listing also shows that no temporary file stays behind beside the three entries.
  expect(readdirSync(join(folder, "out")).sort()).toEqual(["artifacts", "manifest.json", "trajectory.json"]);
  expect(readFileSync(join(folder, "out/artifacts/screenshot.png"), "utf8")).toBe("png");
  const sha256 = createHash("sha256").update("png").digest("hex");
  expect(readJson("out/manifest.json").artifacts).toMatchObject([{ included: true, sizeBytes: 3, sha256 }]);
  // A second export to the same place fails when it makes its folder, since that folder already
  // exists.
  await expect(writeTrajectoryExport(bundle)).rejects.toThrow("EEXIST");
});

test.each([
  ["a missing one", () => {}, { reason: "unavailable" }],
  [
    "one that is too large",
    (path: string) => {
      // The file has to exist before it can be resized. Growing it by truncation gives 16,777,217
      // bytes, one more than 16 × 1024 × 1024, without writing that much content.
      writeFileSync(path, "");
      truncateSync(path, 16_777_217);
    },
    { reason: "size_limit", sizeBytes: 16_777_217 },
  ],
])("a bundle leaves out %s", async (_, prepare, expected) => {
  prepare(request.screenshotPath as string);
  await writeTrajectoryExport({ ...request, includeArtifacts: true });
  expect(readJson("out/trajectory.json").screenshot).toEqual({ included: false, ...expected });
  // The manifest keeps an entry for a screenshot that was left out, with the same reason as the
  // report.
  expect(readJson("out/manifest.json").artifacts).toMatchObject([{ omissionReason: expected.reason }]);
});

test("a link in the place of the screenshot leads nowhere", async () => {
  // The target lies outside the sessions folder, so following the link would carry a foreign file
  // into the bundle.
  writeFileSync(join(folder, "secret"), "secret");
  symlinkSync(join(folder, "secret"), request.screenshotPath as string);
  await expect(writeTrajectoryExport({ ...request, includeArtifacts: true })).rejects.toThrow(
    "Screenshot artifact must not be a symbolic link.",
  );
});

test("an export without a chosen place takes a name that is free", async () => {
  mkdirSync(join(folder, "Morvane Mivo exports/morvane-trajectory-s-1.bundle"), { recursive: true });
  // The ids count up from 1. The folder made above takes the first name, so the second try finds
  // "s-2" free.
  let count = 0;
  const uuid = () => String(++count);
  expect(await chooseExportPath(folder, "s", { bundle: true, uuid })).toBe(
    join(folder, "Morvane Mivo exports/morvane-trajectory-s-2.bundle"),
  );
  // An id that stays the same meets the taken name on every try, until the tries run out.
  await expect(chooseExportPath(folder, "s", { bundle: true, uuid: () => "1" })).rejects.toThrow(
    "Could not choose a unique trajectory export destination.",
  );
});
