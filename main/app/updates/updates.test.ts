/*
 * Runs the update checks and the installer against stubbed answers, with a real temporary folder
 * for the downloads. `ask` feeds pages of releases to the GitHub check, and `install` runs the
 * installer while it collects whatever the desktop was asked to open or reveal. The folder is made
 * anew before each test and removed after it, so no test sees another's files.
 */
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type InstallOptions, installUpdate, updateArtifactName } from "./installUpdate.ts";
import {
  checkGitHubReleases,
  checkUpdateFeed,
  type ReleaseQuestion,
  type UpdateInfo,
} from "./updateChecks.ts";

const release = (tag_name: string, fields: object = {}) => ({
  tag_name,
  html_url: `page ${tag_name}`,
  ...fields,
});
/**
 * The prefixes show which of the two addresses a check has chosen.
 */
const asset = (name: string) => ({ name, url: `api/${name}`, browser_download_url: `web/${name}` });

/**
 * Checks as version 1.0.0 on linux x64 unless `question` says otherwise. An entry of `pages` is
 * either the JSON of that page or a number, which becomes the status of a failed answer.
 */
function ask(pages: unknown[], question: Partial<ReleaseQuestion> = {}) {
  return checkGitHubReleases("1.0.0", {
    repo: "a/b",
    token: "",
    includePrereleases: false,
    platform: "linux",
    arch: "x64",
    fetch: async (url) => {
      // The query counts pages from 1, the array from 0.
      const page = pages[Number(new URL(url).searchParams.get("page")) - 1];
      return typeof page === "number" ? new Response("", { status: page }) : Response.json(page);
    },
    ...question,
  });
}

// Each row has a name, the pages and the expected fields. The row with a failing second page needs
// exactly 100 releases on the first: a shorter page would end the search before the failure.
test.each([
  ["the greatest release is found", [[release("v1.2.0"), release("1.10.0")]], { latestVersion: "1.10.0" }],
  [
    "drafts, other tags and prereleases are none",
    [[release("v9.0.0", { draft: true }), release("nightly"), release("v2.0.0-rc.1"), release("v1.1.0+b")]],
    { latestVersion: "1.1.0+b" },
  ],
  ["an old one is no update", [[release("v1.0.0")]], { available: false, error: "" }],
  ["a private repository says so", [404], { error: /private repository needs an update token/ }],
  ["a later page may fail", [Array(100).fill(release("v1.1.0")), 500], { latestVersion: "1.1.0" }],
  ["nothing was released", [[]], { error: "no released version found" }],
])("%s", async (_, pages, expected) => {
  // Taken out because a row may give a pattern, which `toMatch` applies to the text while
  // `toMatchObject` would compare it as a value.
  const { error, ...rest } = expected as { error?: string | RegExp };
  const found = await ask(pages);
  expect(found).toMatchObject(rest);
  if (error !== undefined) expect(found.error).toMatch(error);
});

test("the file for the machine is chosen, with a token by its private address", async () => {
  // The portable archive stands before the setup on purpose: taking the first fitting file in the
  // release's order would fail the test.
  const assets = ["x-windows-x64-portable.zip", "x-windows-x64-setup.exe", "x-linux-x64.tar.gz"].map(asset);
  const pages = [[release("v2.0.0-rc.1", { assets })]];
  const windows = { platform: "win32", includePrereleases: true };
  expect(await ask(pages, windows)).toMatchObject({
    url: "web/x-windows-x64-setup.exe",
    downloadHeaders: {},
  });
  expect(await ask(pages, { ...windows, token: "t" })).toMatchObject({
    url: "api/x-windows-x64-setup.exe",
    downloadHeaders: { Authorization: "Bearer t" },
  });
  // No suffixes are listed for win32 arm64, so the update is known but has no file.
  expect(await ask(pages, { ...windows, arch: "arm64" })).toMatchObject({ url: "", available: true });
});

test("a feed without a version tells nothing", async () => {
  const check = (body: unknown) =>
    checkUpdateFeed("1.0.0", "https://feed.test", async () => Response.json(body));
  // The blanks around the version are trimmed before it is compared.
  expect(await check({ version: " 1.0.1 ", url: "u" })).toMatchObject({
    available: true,
    url: "u",
    error: "",
  });
  expect(await check([])).toMatchObject({ available: false, error: "feed had no version" });
});

let downloads: string;
beforeEach(() => {
  downloads = mkdtempSync(join(tmpdir(), "mivo-update-"));
});
afterEach(() => rmSync(downloads, { recursive: true }));

/**
 * With an empty `assetName` the file's name has to come from the address, without its query:
 * "mivo.tar.gz".
 */
const update = {
  available: true,
  latestVersion: "2.0.0",
  url: "https://x.test/a/mivo.tar.gz?x=1",
  pageUrl: "https://x.test/page",
  assetName: "",
  downloadHeaders: {},
} as UpdateInfo;

/**
 * Starts from a plain download without a feed; `options` replace single parts. Both desktop calls
 * write to the same list, so `opened` shows what was reached and in which order.
 */
function install(options: Partial<InstallOptions>) {
  const opened: string[] = [];
  const outcome = installUpdate({
    update,
    feed: "",
    updater: {} as InstallOptions["updater"],
    downloads,
    desktop: {
      openInBrowser: async (url) => void opened.push(url),
      revealFile: async (path) => void opened.push(path),
    },
    fetch: async () => new Response("program"),
    log: () => {},
    ...options,
  });
  return outcome.then((result) => ({ result, opened }));
}

test("an update is downloaded and shown; what can't be had leads to its page", async () => {
  const path = join(downloads, "mivo.tar.gz");
  expect(await install({})).toEqual({ result: { strategy: "download", path }, opened: [path] });
  expect(readFileSync(path, "utf8")).toBe("program");
  const failed = await install({ fetch: async () => new Response("", { status: 500 }) });
  expect(failed).toEqual({
    result: { strategy: "open", url: update.pageUrl, error: "download status 500" },
    opened: [update.pageUrl],
  });
  // Neither address can be used here: the download isn't a web address and the page is empty, so
  // nothing is opened.
  const local = { ...update, url: "file:///etc/passwd", pageUrl: "" };
  expect(await install({ update: local })).toMatchObject({ result: { strategy: "none" }, opened: [] });
});

test("a download that stands still ends, and the page is opened", async () => {
  // Must come before the installation starts, so that the timers it sets are the fake ones and a
  // minute passes at once.
  vi.useFakeTimers();
  const first = new Uint8Array([1]);
  const installing = install({
    fetch: async (_, init) =>
      new Response(
        new ReadableStream({
          // Sends one byte and then stays silent without closing. Only the abort signal ends the
          // stream, and it passes on the signal's reason, which becomes the expected error text.
          start(body) {
            body.enqueue(first);
            init?.signal?.addEventListener("abort", () => body.error(init.signal?.reason));
          },
        }),
      ),
  });
  // The async form lets pending promises run between timers, which the download needs in order to
  // read its first byte.
  await vi.advanceTimersByTimeAsync(60_000);
  vi.useRealTimers();
  expect(await installing).toMatchObject({
    result: { strategy: "open", error: "the download has stopped" },
    opened: [update.pageUrl],
  });
});

test("a download's name leads nowhere", () => {
  // Only the last part of the path is kept, so the file can't leave the downloads folder.
  expect(updateArtifactName({ ...update, assetName: "../../.bashrc.sh" })).toBe(".bashrc.sh");
  // Neither ".." nor an address without a path gives a name, so one is made from the version, with
  // its slashes turned into dashes.
  const unnamed = { ...update, assetName: "..", url: "https://x.test/" };
  expect(updateArtifactName(unnamed)).toBe("Morvane Mivo 2.0.0.zip");
  expect(updateArtifactName({ ...unnamed, latestVersion: "9/../../x" })).toBe("Morvane Mivo 9-..-..-x.zip");
});
