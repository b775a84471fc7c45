/** Looks for a newer version of the program: in a feed, or in the releases of its repository. */
import {
  errorText,
  isRecord,
  parseJson,
  recordOf,
  textOf,
  trimmed,
  type UnknownRecord,
} from "../../../common/records.ts";
import { compareVersions } from "../../../common/text/versions.ts";
import { type HttpFetch, safeHeaders } from "../../core/http/httpPool.ts";
import { readText } from "../../core/http/responseBody.ts";

/**
 * Together with the page size this limits a search to 5 × 100 = 500 releases.
 */
const maxPages = 5;
const releasesPerPage = 100;
const maxNotes = 600;
const maxAnswerBytes = 16 * 1024 ** 2;
/** Somebody may wait for the answer. */
const answerMs = 30_000;

export interface UpdateInfo {
  available: boolean;
  latestVersion: string;
  /** The file to download; may be empty. */
  url: string;
  /** The release as a web page. */
  pageUrl: string;
  /** How the file is called there. */
  assetName: string;
  notes: string;
  downloadHeaders: Record<string, string>;
  /** Why the check told nothing. */
  error: string;
}

/**
 * Each result is spread from this, so a check names only the fields it knows. The spread is
 * shallow: results without headers of their own share this one `downloadHeaders` object, which
 * must not be changed.
 */
const nothing: UpdateInfo = {
  available: false,
  latestVersion: "",
  url: "",
  pageUrl: "",
  assetName: "",
  notes: "",
  downloadHeaders: {},
  error: "",
};

/**
 * Doesn't reject for a failed request, a bad status or an unusable answer; the reason comes back
 * in `error`, with `available` false.
 */
export async function checkUpdateFeed(current: string, feed: string, fetch: HttpFetch): Promise<UpdateInfo> {
  try {
    const response = await fetch(feed, { signal: AbortSignal.timeout(answerMs) });
    if (!response.ok) throw new Error(`feed status ${response.status}`);
    const { version, url, notes } = recordOf(parseJson(await readText(response, maxAnswerBytes)));
    const latestVersion = trimmed(version);
    if (!latestVersion) throw new Error("feed had no version");
    // Strictly greater, so a feed that names the running version or an older one offers nothing.
    const available = compareVersions(latestVersion, current) > 0;
    return { ...nothing, available, latestVersion, url: textOf(url), notes: textOf(notes) };
  } catch (error) {
    return { ...nothing, error: errorText(error) };
  }
}

export interface ReleaseQuestion {
  /** Owner and name. */
  repo: string;
  /** For a private one. */
  token: string;
  includePrereleases: boolean;
  platform: string;
  arch: string;
  fetch: HttpFetch;
  origin?: string;
}

/** The files of a release for each kind of machine, the best one first. */
const releaseAssetSuffixes: Record<string, readonly string[]> = {
  "darwin arm64": ["-macos-arm64.zip"],
  "win32 x64": ["-windows-x64-setup.exe", "-windows-x64-portable.zip"],
  "linux x64": ["-linux-x64.tar.gz"],
};

export async function checkGitHubReleases(current: string, question: ReleaseQuestion): Promise<UpdateInfo> {
  try {
    const release = await newestRelease(question);
    if (!release) throw new Error("no released version found");
    const { token, platform, arch } = question;
    const latestVersion = trimmed(release.tag_name).replace(/^v/i, "");
    const assets = (Array.isArray(release.assets) ? release.assets : []).filter(isRecord);
    // Goes through the suffixes rather than the files, so their order decides: on "win32 x64" the
    // setup wins even if the portable archive is listed first. A machine without an entry gets no
    // file and an empty `url`, though the update still counts as available.
    const asset = (releaseAssetSuffixes[`${platform} ${arch}`] ?? [])
      .map((suffix) => assets.find(({ name }) => textOf(name).toLowerCase().endsWith(suffix)))
      .find(Boolean);
    const publicUrl = textOf(asset?.browser_download_url);
    // With a token the file is fetched through its API address, which delivers the bytes only when
    // `Accept` asks for an octet stream; otherwise it describes the file in JSON. Without a token
    // the public address needs no headers.
    return {
      ...nothing,
      available: compareVersions(latestVersion, current) > 0,
      latestVersion,
      url: token ? textOf(asset?.url) || publicUrl : publicUrl,
      pageUrl: textOf(release.html_url),
      assetName: textOf(asset?.name),
      notes: trimmed(release.body).slice(0, maxNotes),
      downloadHeaders: token ? { Authorization: `Bearer ${token}`, Accept: "application/octet-stream" } : {},
    };
  } catch (error) {
    return { ...nothing, error: errorText(error) };
  }
}

/**
 * Compares versions over the pages instead of trusting their order, since a fix for an old line
 * may be published after a greater version. Null when no release is eligible.
 */
async function newestRelease({
  repo,
  token,
  includePrereleases,
  fetch,
  origin = "https://api.github.com",
}: ReleaseQuestion): Promise<UnknownRecord | null> {
  const headers = safeHeaders({
    Accept: "application/vnd.github+json",
    "X-GitHub-Api-Version": "2022-11-28",
    "User-Agent": "morvane-mivo",
    ...(token && { Authorization: `Bearer ${token}` }),
  });
  const isEligible = ({ draft, tag_name }: UnknownRecord) => {
    // The captured suffix tells the kinds apart: "v1.1.0" gives undefined, "v1.1.0+b" gives "+b"
    // and "v2.0.0-rc.1" gives "-rc.1". A tag of another form gets a lone "-", which the pattern
    // itself can't capture because it wants a character after the sign.
    const [, prerelease] = /^v?\d+\.\d+\.\d+([-+][A-Za-z0-9.-]+)?$/.exec(trimmed(tag_name)) ?? [null, "-"];
    return draft !== true && prerelease !== "-" && (includePrereleases || !prerelease?.startsWith("-"));
  };
  let newest: UnknownRecord | null = null;
  for (let page = 1; page <= maxPages; page++) {
    const query = `per_page=${releasesPerPage}&page=${page}`;
    const response = await fetch(`${origin}/repos/${repo}/releases?${query}`, {
      headers,
      signal: AbortSignal.timeout(answerMs),
    });
    if (!response.ok) {
      // Nobody reads this body, so it is cancelled to let go of the connection. A failure of that
      // is swallowed, as it would otherwise be an unhandled rejection.
      void response.body?.cancel().catch(() => {});
      // A later page that fails ends the search with what the earlier ones gave; only the first
      // page makes the check fail.
      if (page > 1) break;
      // GitHub answers 404 rather than 403 for a private repository that the caller may not see.
      const isHidden = response.status === 404 || response.status === 401;
      const hint = isHidden ? " — a private repository needs an update token" : "";
      throw new Error(`releases status ${response.status}${hint}`);
    }
    const list = parseJson(await readText(response, maxAnswerBytes));
    const releases = Array.isArray(list) ? list.filter(isRecord) : [];
    for (const release of releases.filter(isEligible)) {
      if (!newest || compareVersions(textOf(release.tag_name), textOf(newest.tag_name)) > 0) newest = release;
    }
    // Counts the releases before the eligibility filter. A full page with three drafts has 97
    // eligible ones, and counting those would end the search too early.
    if (releases.length < releasesPerPage) break;
  }
  return newest;
}
