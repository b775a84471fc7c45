/**
 * Everything that pages and the main process say to each other. The `mivo` object of the pages, its type and the
 * registration of handlers all come from these tables: a new channel is one line in the file of its subject.
 */

import type { PagePoint } from "../pageRecords.ts";
import { automationEvents, automationRequests } from "./automationChannels.ts";
import { chatEvents, chatRequests } from "./chatChannels.ts";
import { insightEvents, insightRequests } from "./insightChannels.ts";
import { type PageEvent, type PageOperation, request } from "./pageOperation.ts";
import { sessionEvents, sessionRequests } from "./sessionChannels.ts";
import { settingsEvents, settingsRequests } from "./settingsChannels.ts";
import { toolEvents, toolRequests } from "./toolChannels.ts";
import { voiceEvents, voiceMessages, voiceRequests } from "./voiceChannels.ts";
import { windowEvents, windowMessages, windowRequests } from "./windowChannels.ts";

type Names<Table> = Extract<keyof Table, string>;

export const pageRequests = {
  ...windowRequests,
  ...chatRequests,
  ...sessionRequests,
  ...automationRequests,
  ...voiceRequests,
  ...settingsRequests,
  ...toolRequests,
  ...insightRequests,
};

/** Messages of a page that nobody answers. */
export const pageMessages = { ...windowMessages, ...voiceMessages };

/** What the main process answers although the `mivo` object has no operation for it. */
export const hiddenRequests = {
  hookApprovals: request<[id: string]>(),
};

/** What the main process hears only from tests. */
export const testMessages = {
  liveUtterance: request<[text: string], void>(),
  testWindowRect: request<[area: PagePoint & { width: number; height: number }], void>(),
};

/** What the main process tells the windows; a page hears `busy` with `onBusy`. */
export const pageEvents = {
  ...windowEvents,
  ...chatEvents,
  ...sessionEvents,
  ...automationEvents,
  ...voiceEvents,
  ...settingsEvents,
  ...toolEvents,
  ...insightEvents,
};

export type RequestName = Names<typeof pageRequests>;
export type MessageName = Names<typeof pageMessages>;
export type EventName = Names<typeof pageEvents>;
/** What can have a handler in the main process. */
export type HandledName = RequestName | Names<typeof hiddenRequests>;
/** What can have a listener there. */
export type HeardName = MessageName | Names<typeof testMessages>;

type Operations = typeof pageRequests & typeof pageMessages & typeof hiddenRequests & typeof testMessages;
type OperationOf<Name> = Name extends keyof Operations ? Operations[Name] : never;

/** What a page passes to an operation. */
export type PageArgs<Name> =
  OperationOf<Name> extends PageOperation<infer Args, infer _Sent, infer _R> ? Args : never;
/** What reaches the operation's handler. */
export type SentArgs<Name> =
  OperationOf<Name> extends PageOperation<infer _Args, infer Sent, infer _R> ? Sent : never;
export type ReplyOf<Name> =
  OperationOf<Name> extends PageOperation<infer _Args, infer _Sent, infer R> ? R : never;

export type PayloadOf<Name extends EventName> =
  (typeof pageEvents)[Name] extends PageEvent<infer Payload> ? Payload : never;

/** The one object through which a page reaches the main process. */
export type PageApi = {
  /** The operating system, as "darwin", "win32" or "linux". */
  readonly platform: string;
} & { readonly [N in RequestName]: (...args: PageArgs<N>) => Promise<ReplyOf<N>> } & {
  readonly [N in MessageName]: (...args: PageArgs<N>) => void;
} & {
  /** Hears an event until the returned function is called. */
  readonly [N in EventName as `on${Capitalize<N>}`]: (handler: (payload: PayloadOf<N>) => void) => () => void;
};

const operations: Record<string, { channel?: string }> = { ...pageRequests, ...pageMessages };

/** The channel of a request, a message or an event. */
export function channelOf(name: HandledName | HeardName | EventName): string {
  const given = Object.hasOwn(operations, name) ? operations[name]?.channel : undefined;
  return given ?? `mivo:${name.replace(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`)}`;
}
