/** A registry of MCP servers that the user added, read page by page. */
import type { CatalogRelease, CatalogSource } from "../../../../common/connectors/distribution.ts";
import { isRecord, parseJson } from "../../../../common/records.ts";
import { signalWithin } from "../../../../common/signalWithin.ts";
import { BodyTooLongError, readBody } from "../../../core/http/responseBody.ts";
import { catalogSourceError, type ListedReleases, type ReleaseSource } from "./catalogSource.ts";
import { parseRegistryServer } from "./registryServer.ts";
import { normalizeRegistryUrl } from "./sourceConfig.ts";

/** For all pages together. */
const listingTimeoutMs = 300_000;

export interface GenericRegistrySourceOptions {
  id: string;
  label?: string;
  baseUrl: string;
  fetch?: typeof globalThis.fetch;
  /** How many servers a page may list. */
  pageLimit?: number;
  maxPages?: number;
  requestTimeoutMs?: number;
  maxBytes?: number;
}

export class GenericRegistrySource implements ReleaseSource {
  readonly #source: CatalogSource & { url: string };
  readonly #options: Required<Omit<GenericRegistrySourceOptions, "id" | "label" | "baseUrl">>;

  constructor({ id, label = id, baseUrl, ...options }: GenericRegistrySourceOptions) {
    this.#source = { id, label, type: "generic-registry", url: normalizeRegistryUrl(baseUrl) };
    // The caller's options come last and replace the defaults. Leave a key out to get its default:
    // an explicit undefined would replace it as well.
    this.#options = {
      fetch: globalThis.fetch,
      pageLimit: 100,
      maxPages: 1000,
      requestTimeoutMs: 20_000,
      maxBytes: 128 * 1024 ** 2,
      ...options,
    };
  }

  describe(): CatalogSource {
    return { ...this.#source };
  }

  /** Fails when the registry breaks the contract; a single server that does is only counted. */
  async list(): Promise<ListedReleases> {
    const { maxPages, maxBytes } = this.#options;
    // Made once and handed to each request, so that many pages that are each quick enough still
    // can't go on without end.
    const ends = signalWithin(listingTimeoutMs);
    const releases: CatalogRelease[] = [];
    const seen = new Set<string>();
    let rejectedRecords = 0;
    // The limit holds for all pages together: if 100 bytes are allowed and the first page takes
    // 60, the second may have 40.
    let bytesLeft = maxBytes;
    let cursor = "";
    for (let page = 0; ; page++) {
      // Checked before the request. A list of exactly maxPages pages still succeeds, because its
      // last page names no cursor and leaves the loop first.
      if (page === maxPages) throw this.#invalid();
      const body = await this.#read(cursor, ends, bytesLeft);
      bytesLeft -= body.length;
      const answer = parseJson(body.toString("utf8"));
      if (!isRecord(answer) || !Array.isArray(answer.servers)) throw this.#invalid();
      for (const server of answer.servers) {
        try {
          releases.push(parseRegistryServer(server));
        } catch {
          rejectedRecords++;
        }
      }
      // No metadata, no cursor, null and "" all mean that this was the last page. Another value
      // that is no string, such as 42, gets through here and is refused below.
      const next = isRecord(answer.metadata) ? (answer.metadata.nextCursor ?? "") : "";
      if (next === "") break;
      // A registry that repeats itself would never come to an end.
      if (typeof next !== "string" || seen.has(next)) throw this.#invalid();
      seen.add(next);
      cursor = next;
    }
    // An empty list is a valid answer. One in which every server was refused is not, since it
    // would look like an empty registry.
    if (rejectedRecords > 0 && releases.length === 0) throw this.#invalid();
    return { releases, rejectedRecords };
  }

  /**
   * Fetches one page. Whatever goes wrong leaves here as a DistributionError that names the
   * source.
   */
  async #read(cursor: string, ends: AbortSignal, maxBytes: number): Promise<Buffer> {
    const { fetch, pageLimit, requestTimeoutMs } = this.#options;
    const { id, url } = this.#source;
    const page = new URL(url);
    page.searchParams.set("limit", String(pageLimit));
    page.searchParams.set("version", "latest");
    if (cursor) page.searchParams.set("cursor", cursor);
    // The time for this one request, tied to the time for the whole listing.
    const signal = signalWithin(requestTimeoutMs, ends);
    try {
      const headers = { accept: "application/json" };
      // With "error", fetch rejects on a redirect instead of following it to an address that
      // normalizeRegistryUrl hasn't checked. The catch below reports that as "unreachable".
      const response = await fetch(page, { headers, redirect: "error", signal });
      // The await is needed: without it, a body that is too long or breaks off would fail outside
      // this try and skip the catch.
      if (response.ok) return await readBody(response, maxBytes);
      // Nobody reads the body of a failed answer, so it is given up. Whether that works doesn't
      // matter, as the status alone decides the error.
      void response.body?.cancel().catch(() => {});
      if (response.status === 401) throw catalogSourceError("auth-required", id);
      throw catalogSourceError(response.status === 403 ? "forbidden" : "http-error", id);
    } catch (error) {
      if (error instanceof BodyTooLongError) throw this.#invalid();
      // The errors thrown for a status a few lines up land here too and keep their code. The rest,
      // such as a lost connection or a timeout, becomes "unreachable".
      throw error instanceof Error && error.name === "DistributionError"
        ? error
        : catalogSourceError("unreachable", id);
    }
  }

  #invalid() {
    return catalogSourceError("invalid-schema", this.#source.id);
  }
}
