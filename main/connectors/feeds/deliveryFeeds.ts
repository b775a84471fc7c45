/**
 * Takes in the small documents that the makers deliver between releases, as far as the user lets it, and hands them to
 * whoever understands them. A failure is told and changes nothing.
 */
import { errorText } from "../../../common/records.ts";
import type { FeedRow, FeedStatus, FeedUpdate } from "../../../common/settings/feedStatus.ts";
import type { FeedPolicy } from "../../../common/settings/settings.ts";
import { WorkQueues } from "../../core/files/workQueues.ts";
import { secureUrl } from "../../core/http/secureUrl.ts";
import { feedPolicyOf, resolveFeedUpdatePolicy } from "../../core/settings/feedPolicies.ts";
import { type FeedItem, feedKeyOf, type IndexedFeedItem, isApplicable } from "./feedIndex.ts";
import { digestOf, type FeedEndpoint, fetchFeedDocument, fetchFeedIndex } from "./feedRequests.ts";
import { emptyFeedState, type FeedState, noteFeedEvent, parseFeedState } from "./feedState.ts";

export interface FeedHandler {
  feed: string;
  title: string;
  summary: string;
  /** Gets all that is in force, the highest revision first, also when that is nothing. Answers what is wrong, or "". */
  apply(installed: readonly { item: FeedItem; document: unknown }[], about: { appVersion: string }): string;
}

export interface DeliveryFeedsOptions extends Omit<FeedEndpoint, "fetch"> {
  handlers: readonly FeedHandler[];
  /** The stored state, or null. */
  readState(): string | null;
  writeState(text: string): void;
  /** Whom documents are meant for now. */
  readScope(): string;
  /** The account's token, or empty. */
  readToken(): string;
  /** Another one in place of the account's token, which runs out long before the next check. */
  renewToken?(): Promise<string>;
  choices(): Record<string, FeedPolicy>;
  /** Something else of these feeds is in force, whatever led to it. */
  onChange?(feeds: readonly string[]): void;
  fetch?: typeof globalThis.fetch;
  now?: () => number;
  log(line: string): void;
}

export interface FeedCheckResult {
  /** False when feeds are switched off. */
  checked: boolean;
  /** Keys of items. */
  applied: string[];
  available: string[];
  withdrawn: string[];
  errors: string[];
}

interface FeedFailure {
  feed: string;
  text: string;
}

export class DeliveryFeeds {
  readonly #options: Required<DeliveryFeedsOptions>;
  readonly #queue = new WorkQueues();
  readonly enabled: boolean;
  #state: FeedState | null = null;
  #lastCheckedAt = 0;
  #lastError = "";
  /** With which the index was read, so that its documents can be. */
  #token = "";
  /** Another version of the program may have left out what this one takes. */
  #mayTrustEtag = false;
  /** What each feed's handler got last. */
  readonly #inForce = new Map<string, string>();

  constructor(options: DeliveryFeedsOptions) {
    const renewToken = async () => "";
    this.#options = { fetch: globalThis.fetch, now: Date.now, onChange() {}, renewToken, ...options };
    this.enabled = secureUrl(options.url) !== null;
  }

  /** Puts in force what was taken so far, as far as the user lets it. */
  loadCached(): { applied: string[]; errors: string[] } {
    const { items } = this.#current();
    const errors = this.#applyAll().map(failureText);
    return { applied: Object.keys(items).filter((key) => this.#policyOf(key) !== "off"), errors };
  }

  check(): Promise<FeedCheckResult> {
    return this.#queue.run("feeds", () => this.#check());
  }

  async #check(): Promise<FeedCheckResult> {
    const nothing = (): FeedCheckResult => ({
      checked: this.enabled,
      applied: [],
      available: [],
      withdrawn: [],
      errors: [],
    });
    const result = nothing();
    if (!this.enabled) return result;
    const { now, log } = this.#options;
    const state = this.#current();
    this.#lastCheckedAt = now();
    const { index, isWhole } = await this.#fetchIndex(state);
    if (!this.#isCurrent(state)) return nothing();
    this.#lastError = index.status === "error" ? index.error : "";
    if (index.status === "error") result.errors.push(index.error);
    if (index.status !== "fresh") return result;

    const items = index.items.filter((item) => isApplicable(item, this.#options));
    if (isWhole) this.#withdraw(state, new Set(items.map(feedKeyOf)), result);
    let isEverythingSeen = true;
    for (const item of items) {
      const key = feedKeyOf(item);
      if (item.revision <= (state.items[key]?.revision ?? -1)) continue;
      const policy = this.#policyOf(key);
      if (policy === "manual") {
        state.available[key] = { ...plainItem(item), seenAt: now() };
        result.available.push(key);
      } else if (policy === "auto") {
        const error = await this.#take(state, item);
        if (!this.#isCurrent(state)) return nothing();
        if (error) {
          isEverythingSeen = false;
          result.errors.push(`${key}: ${error}`);
        } else result.applied.push(key);
      } else isEverythingSeen = false;
    }
    state.indexEtag = isEverythingSeen && !this.#token ? index.etag : "";
    this.#mayTrustEtag = true;
    result.errors.push(...this.#applyAll().map(failureText));
    this.#persist(state);
    for (const key of result.applied) log(`morvane-mivo: ${key} updated to ${state.items[key]?.version}`);
    return result;
  }

  /** `isWhole`: it lists all that there is for this user. */
  async #fetchIndex({ indexEtag, available }: FeedState) {
    this.#token = this.#options.readToken();
    const isSignedIn = this.#token !== "";
    const ask = () => fetchFeedIndex(this.#options, { token: this.#token });
    if (isSignedIn) {
      let index = await ask();
      if (index.status === "error" && (await this.#renewToken())) index = await ask();
      if (index.status !== "error") return { index, isWhole: true };
    }
    this.#token = "";
    // What waited for the user may be taken by now, though the index is the same.
    const isWaitingOver = Object.keys(available).some((key) => this.#policyOf(key) === "auto");
    const etag = this.#mayTrustEtag && !isWaitingOver ? indexEtag : "";
    const index = await fetchFeedIndex(this.#options, { etag });
    return { index, isWhole: !isSignedIn };
  }

  /** Whether there is another token than the one that was of no use. */
  async #renewToken(): Promise<boolean> {
    const { readToken, renewToken } = this.#options;
    const current = readToken();
    // Others who ask the console may have renewed it meanwhile.
    const next = current === this.#token ? await renewToken().catch(() => "") : current;
    if (next) this.#token = next;
    return next !== "";
  }

  #withdraw(state: FeedState, listed: ReadonlySet<string>, result: FeedCheckResult): void {
    for (const [key, item] of Object.entries(state.items)) {
      if (listed.has(key)) continue;
      delete state.items[key];
      result.withdrawn.push(key);
      noteFeedEvent(state, item, { at: this.#options.now(), event: "withdrawn", previousVersion: "" });
    }
    for (const key of Object.keys(state.available)) if (!listed.has(key)) delete state.available[key];
  }

  /** Takes the revision that is on offer for an item. */
  update(key: string): Promise<FeedUpdate> {
    return this.#queue.run("feeds", async () => {
      const refused = (error: string): FeedUpdate => ({ status: "error", error });
      const state = this.#current();
      const offer = Object.hasOwn(state.available, key) ? state.available[key] : undefined;
      if (!offer) return { status: "unavailable", error: "nothing newer is on offer for that item" };
      if (!this.enabled) return refused("feed updates are switched off");
      if (this.#policyOf(key) === "off") return refused("that item is switched off");
      let error = await this.#take(state, offer);
      // The user may take it hours after the check that found it.
      if (error && this.#token && (await this.#renewToken())) error = await this.#take(state, offer);
      if (!this.#isCurrent(state)) return refused("the account changed meanwhile");
      if (error) return refused(error);
      const failures = this.#applyAll().filter(({ feed }) => feed === offer.feed);
      this.#persist(state);
      if (failures.length > 0) return refused(failures.map(failureText).join("; "));
      this.#options.log(`morvane-mivo: ${key} updated to ${offer.version}`);
      return { status: "applied", error: "" };
    });
  }

  /** Downloads a document and installs it, or says why not. */
  async #take(state: FeedState, item: FeedItem): Promise<string> {
    try {
      const document = await fetchFeedDocument(this.#options, item, this.#token);
      if (this.#isCurrent(state)) this.#install(state, item, document);
      return "";
    } catch (error) {
      return errorText(error);
    }
  }

  #install(state: FeedState, item: FeedItem, document: unknown): void {
    const key = feedKeyOf(item);
    const previousVersion = state.items[key]?.version ?? "";
    const at = this.#options.now();
    state.items[key] = { ...plainItem(item), appliedAt: at, document };
    delete state.available[key];
    noteFeedEvent(state, item, { at, event: "applied", previousVersion });
  }

  /** Installs a document that came another way. One that can't be applied is taken back. */
  adopt(item: IndexedFeedItem, text: string): { status: "adopted" | "ignored" | "error"; error: string } {
    const refused = (error: string) => ({ status: "error", error }) as const;
    const state = this.#current();
    const key = feedKeyOf(item);
    if (!this.#options.handlers.some(({ feed }) => feed === item.feed)) {
      return refused(`no handler for the "${item.feed}" feed`);
    }
    if (digestOf(text) !== item.digest) return refused("document does not match its digest");
    if (Buffer.byteLength(text) !== item.bytes) return refused("document size does not match its metadata");
    let document: unknown;
    try {
      document = JSON.parse(text);
    } catch (error) {
      return refused(`document is not JSON: ${errorText(error)}`);
    }
    if ((state.items[key]?.revision ?? -1) >= item.revision) {
      return { status: "ignored", error: "a document with this or a newer revision is already installed" };
    }
    const before = structuredClone(state);
    this.#install(state, item, document);
    const failures = this.#applyAll().filter(({ feed }) => feed === item.feed);
    if (failures.length > 0) {
      this.#state = before;
      this.#applyAll();
      return refused(failures.map(failureText).join("; "));
    }
    this.#persist(state);
    return { status: "adopted", error: "" };
  }

  /** Forgets all documents. */
  clear(): void {
    this.#replace(this.#scope());
  }

  status(): FeedStatus {
    const { handlers, choices } = this.#options;
    const state = this.#current();
    const chosen = choices();
    const keys = Object.keys({ ...state.items, ...state.available, ...state.history }).sort();
    return {
      enabled: this.enabled,
      lastCheckedAt: this.#lastCheckedAt,
      lastError: this.#lastError,
      globalPolicy: resolveFeedUpdatePolicy(chosen, "*").policy,
      feeds: handlers.map(({ feed, title, summary }) => ({
        feed,
        title,
        summary,
        policy: resolveFeedUpdatePolicy(chosen, feed).policy,
        choice: feedPolicyOf(chosen, feed),
        items: keys.filter((key) => key.startsWith(`${feed}/`)).map((key) => rowOf(state, key, chosen)),
      })),
    };
  }

  /** The state of whoever is signed in now. Documents of others are out of force from here on. */
  #current(): FeedState {
    const scope = this.#scope();
    if (!this.#state) {
      try {
        const text = this.#options.readState();
        this.#state = parseFeedState(text === null ? null : JSON.parse(text), scope);
      } catch (error) {
        this.#options.log(`morvane-mivo: feed state not read — ${errorText(error)}`);
        this.#state = emptyFeedState(scope);
      }
    }
    return this.#state.scope === scope ? this.#state : this.#replace(scope);
  }

  #replace(scope: string): FeedState {
    const state = emptyFeedState(scope);
    this.#state = state;
    this.#applyAll();
    this.#persist(state);
    return state;
  }

  /** False once the user has signed in or out while something was waited for. */
  #isCurrent(state: FeedState): boolean {
    return this.#state === state && state.scope === this.#scope();
  }

  #scope(): string {
    try {
      return this.#options.readScope().slice(0, 256);
    } catch {
      return "";
    }
  }

  #policyOf(key: string) {
    const [feed = "", id] = key.split("/");
    return resolveFeedUpdatePolicy(this.#options.choices(), feed, id).policy;
  }

  #applyAll(): FeedFailure[] {
    const { handlers, appVersion, log, onChange } = this.#options;
    const changed: string[] = [];
    const installed = Object.entries(this.#state?.items ?? {})
      .filter(([key]) => this.#policyOf(key) !== "off")
      .map(([, { document, ...item }]) => ({ item, document }))
      .sort((one, other) => other.item.revision - one.item.revision);
    const failures = handlers.flatMap(({ feed, apply }) => {
      const own = installed.filter(({ item }) => item.feed === feed);
      const inForce = own.map(({ item }) => `${item.id} ${item.revision} ${item.digest}`).join();
      if (inForce !== (this.#inForce.get(feed) ?? "")) changed.push(feed);
      this.#inForce.set(feed, inForce);
      let text: string;
      try {
        text = apply(own, { appVersion });
      } catch (error) {
        text = errorText(error);
      }
      if (!text) return [];
      log(`morvane-mivo: ${feed} feed not applied — ${text}`);
      return [{ feed, text }];
    });
    if (changed.length > 0) onChange(changed);
    return failures;
  }

  #persist(state: FeedState): void {
    try {
      this.#options.writeState(JSON.stringify(state));
    } catch {
      this.#options.log("morvane-mivo: could not cache the feed state");
    }
  }
}

const failureText = ({ feed, text }: FeedFailure) => `${feed}: ${text}`;

/** Without what only the index needs. */
function plainItem({ feed, id, version, revision, digest, title, notes, issuedAt }: FeedItem): FeedItem {
  return { feed, id, version, revision, digest, title, notes, issuedAt };
}

function rowOf(state: FeedState, key: string, choices: Record<string, FeedPolicy>): FeedRow {
  const installed = Object.hasOwn(state.items, key) ? state.items[key] : undefined;
  const offered = Object.hasOwn(state.available, key) ? state.available[key] : undefined;
  const history = Object.hasOwn(state.history, key) ? (state.history[key] ?? []) : [];
  const [feed = "", id = ""] = key.split("/");
  const known = installed ?? offered;
  const { policy, source } = resolveFeedUpdatePolicy(choices, feed, id);
  const status = installed
    ? offered
      ? "update-available"
      : "installed"
    : offered
      ? "available"
      : "withdrawn";
  return {
    key,
    feed,
    id,
    title: known?.title || history[0]?.title || key,
    notes: known?.notes ?? "",
    issuedAt: known?.issuedAt ?? "",
    version: installed?.version ?? "",
    revision: installed?.revision ?? -1,
    appliedAt: installed?.appliedAt ?? 0,
    offered: offered
      ? {
          version: offered.version,
          revision: offered.revision,
          notes: offered.notes,
          issuedAt: offered.issuedAt,
        }
      : null,
    status: policy === "off" ? "off" : status,
    policy,
    policySource: source,
    choice: feedPolicyOf(choices, key),
    history,
  };
}
