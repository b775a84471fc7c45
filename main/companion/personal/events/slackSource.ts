/** Messages on Slack that the user is meant by: direct ones, mentions, and answers in their threads. */
import { isRecord, recordOf, textOf, trimmed, type UnknownRecord } from "../../../../common/records.ts";
import { type HttpFetch, pooledFetch, safeHeaders } from "../../../core/http/httpPool.ts";
import { type EventSource, eventsOfProbes, fitsStructured } from "./eventEnvelope.ts";

const address = "https://slack.com/api/";
/**
 * Holds for one request; a poll makes several.
 */
const requestTimeoutMs = 20_000;
const dayMs = 86_400_000;
/**
 * Each thread costs a request of its own, so this bounds what one poll asks for.
 */
const maxThreads = 10;

/** Asks the service for something by the name of its method. */
export type SlackTransport = (method: string, parameters: UnknownRecord) => Promise<unknown>;

/**
 * `userId` tells the user's own messages apart, while `handle` is what the searches look for.
 */
export interface SlackSourceOptions {
  transport: SlackTransport;
  userId: string;
  handle: string;
  /** How old messages may be. */
  lookbackMs?: number;
}

/** Null without a token and the user's id. */
export function slackSourceFromEnv(env: NodeJS.ProcessEnv, fetchFn?: HttpFetch): EventSource | null {
  const { MIVO_SLACK_TOKEN: token, MIVO_SLACK_USER_ID: userId, MIVO_SLACK_HANDLE: handle } = env;
  if (!token || !userId) return null;
  // An empty handle counts as missing, too, and the searches then use the user's id.
  return createSlackSource({ transport: slackTransport(token, fetchFn), userId, handle: handle || userId });
}

export function slackTransport(token: string, fetchFn: HttpFetch = pooledFetch): SlackTransport {
  return async (method, parameters) => {
    // Drops undefined and null alone, so `false` and 0 remain as parameters.
    const given = Object.entries(parameters).filter(([, value]) => value !== undefined && value !== null);
    const response = await fetchFn(address + method, {
      method: "POST",
      headers: safeHeaders({
        authorization: `Bearer ${token}`,
        "content-type": "application/x-www-form-urlencoded",
      }),
      body: new URLSearchParams(given.map(([name, value]) => [name, textOf(value)])).toString(),
      signal: AbortSignal.timeout(requestTimeoutMs),
    });
    // Slack tells of a refusal in the body, by `ok` and `error`; slackCall looks at these.
    return response.json();
  };
}

export function createSlackSource({
  transport,
  userId,
  handle,
  lookbackMs = dayMs,
}: SlackSourceOptions): EventSource {
  // The calls below go through here, so that a refusal becomes an error with the method's name,
  // such as `slack conversations.list: invalid_auth`.
  async function slackCall(method: string, parameters: UnknownRecord): Promise<UnknownRecord> {
    const reply = await transport(method, parameters);
    if (!isRecord(reply)) throw new Error(`slack ${method}: response was not an object`);
    if (reply.ok !== true) throw new Error(`slack ${method}: ${textOf(reply.error) || "not ok"}`);
    return reply;
  }

  async function search(query: string): Promise<UnknownRecord[]> {
    // Newest first, so that the limit of 20 cuts off the oldest matches.
    const order = { sort: "timestamp", sort_dir: "desc", count: 20 };
    const { messages } = await slackCall("search.messages", { query, ...order });
    return recordsOf(recordOf(messages).matches);
  }

  /** The messages of several places; a place that can't be read has none. */
  async function eachOf(places: readonly Promise<unknown[]>[]): Promise<unknown[]> {
    // Each promise gets its own catch before Promise.all sees it; otherwise one unreadable channel
    // would reject the whole list. The call that finds the places happens outside, and its failure
    // still fails the probe.
    return (await Promise.all(places.map((place) => place.catch(() => [])))).flat();
  }

  // Turns null into an empty list, which flatMap leaves out.
  const eventOf = (message: UnknownRecord, kind: string, channel: string, channelName?: string) =>
    slackMessageEvent(message, { kind, channel, channelName, userId }) ?? [];

  async function slackDirectMessages(since: number): Promise<unknown[]> {
    const list = { types: "im,mpim", exclude_archived: true, limit: 20 };
    const { channels } = await slackCall("conversations.list", list);
    const ids = recordsOf(channels).flatMap(({ id }) => trimmed(id) || []);
    return eachOf(
      ids.slice(0, 20).map(async (channel) => {
        // Slack counts in seconds where `since` is in milliseconds: 1500 becomes "1.500000".
        const oldest = (since / 1000).toFixed(6);
        const { messages } = await slackCall("conversations.history", { channel, oldest, limit: 20 });
        return recordsOf(messages).flatMap((message) => eventOf(message, "message.dm", channel));
      }),
    );
  }

  async function slackMentions(since: number): Promise<unknown[]> {
    const matches = await search(`@${handle}`);
    // The search itself isn't limited in time, so older matches are sorted out here.
    return matches
      .filter(({ ts }) => slackTime(ts) >= since)
      .flatMap((message) => {
        const { id, name } = recordOf(message.channel);
        return eventOf(message, "message.mention", trimmed(id), trimmed(name));
      });
  }

  // Finds threads by the user's own messages in them, then reads the answers. A message without
  // `thread_ts` stands in no thread and is passed over.
  async function slackThreadReplies(since: number): Promise<unknown[]> {
    const threads = new Map<string, { channel: string; ts: string }>();
    for (const match of await search(`from:@${handle}`)) {
      const [channel, ts] = [trimmed(recordOf(match.channel).id), trimmed(match.thread_ts)];
      // The key joins channel and thread, so several messages in one thread lead to one request.
      // As matches come newest first, the threads kept are those the user wrote in last.
      if (channel && ts && threads.size < maxThreads) threads.set(`${channel}:${ts}`, { channel, ts });
    }
    return eachOf(
      [...threads.values()].map(async ({ channel, ts }) => {
        const { messages } = await slackCall("conversations.replies", { channel, ts, limit: 20 });
        // Slack returns the thread's first message along with its answers; comparing `ts` leaves
        // it out.
        return recordsOf(messages)
          .filter((message) => message.ts !== ts && slackTime(message.ts) >= since)
          .flatMap((message) => eventOf(message, "message.thread_reply", channel));
      }),
    );
  }

  return {
    name: "slack",
    triagePrior: "digest",
    poll({ now }) {
      // Worked out once, so that the three probes look at the same span of time.
      const since = now() - lookbackMs;
      return eventsOfProbes("slack", [
        slackDirectMessages(since),
        slackMentions(since),
        slackThreadReplies(since),
      ]);
    },
  };
}

/** Null for the user's own messages. */
function slackMessageEvent(
  message: UnknownRecord,
  place: { kind: string; channel: string; channelName?: string; userId: string },
): unknown {
  const { kind, channel, channelName, userId } = place;
  const ts = slackTime(message.ts);
  const actor = typeof message.user === "string" ? message.user : textOf(message.bot_id);
  // Needs a readable time, a channel and a sender, and the sender mustn't be the user.
  if (ts === 0 || !channel || !actor || actor === userId) return null;
  const display = trimmed(message.username) || actor;
  const isBot = Boolean(message.bot_id) || message.subtype === "bot_message";
  const text = trimmed(message.text);
  const [firstLine = ""] = text.split("\n");
  // Keeps Slack's own time stamp, because two messages in one channel could fall on the same
  // rounded millisecond.
  const id = `${channel}:${message.ts}`;
  const { thread_ts, user } = message;
  // A search match has an object as its channel; the plain id replaces it, as in messages from the
  // other calls.
  const structured = { ...message, channel };
  // The title is the first line, "Lunch?" for "Lunch?\nAt noon", or else names place and sender,
  // as in "#shop: message from U3". A message too long for `structured` is cut to a few fields
  // here, since normalising would empty it. One outside a thread gets its own time stamp in
  // `threadId`, the one that answers to it would carry.
  return {
    eventId: `slack:${kind}:${id}`,
    source: "slack",
    kind,
    ts,
    actor: { id: actor, display, relationship: isBot ? "bot" : "teammate" },
    subject: {
      id,
      title: firstLine.trim() || `${channelName ? `#${channelName}` : channel}: message from ${display}`,
      url: message.permalink,
    },
    text,
    structured: fitsStructured(structured)
      ? structured
      : { channel, ts: message.ts, thread_ts, user, truncated: true },
    threadId: `${channel}:${trimmed(thread_ts) || message.ts}`,
  };
}

/** Slack's time stamps are seconds, as text; 0 for anything else. */
function slackTime(value: unknown): number {
  // "1.5" gives 1500. Text that isn't a number gives NaN, which `|| 0` turns into 0, and the next
  // line lifts negative times to 0.
  const ms = Math.round(Number.parseFloat(textOf(value)) * 1000) || 0;
  return Math.max(ms, 0);
}

function recordsOf(value: unknown): UnknownRecord[] {
  return Array.isArray(value) ? value.filter(isRecord) : [];
}
