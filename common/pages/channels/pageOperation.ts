/** How the tables of channels describe their rows. */

/** One operation: what a page passes, what the handler receives, and what it answers. */
export interface PageOperation<Args extends unknown[], Sent extends unknown[], Reply> {
  /** Only where the name of the operation doesn't give it. */
  channel?: string;
  shape?: (...args: Args) => Sent;
  /** A failed call completes with null. */
  nullOnFailure?: boolean;
  /** Never set; carries the type. */
  reply?: Reply;
}

/** A request whose arguments reach the handler as they are. */
export function request<Args extends unknown[], Reply = unknown>(
  channel?: string,
): PageOperation<Args, Args, Reply> {
  return channel ? { channel } : {};
}

/** A request whose arguments are put into another shape before they are sent. */
export function shaped<Reply>() {
  return <Args extends unknown[], Sent extends unknown[]>(
    shape: (...args: Args) => [...Sent],
    channel?: string,
  ): PageOperation<Args, Sent, Reply> => (channel ? { shape, channel } : { shape });
}

/** The program's windows by the pages that they show. */
export type WindowName = "chat" | "mini" | "overlay" | "ambient" | "onboarding";

/** An event with what comes along, and the windows that usually hear it. */
export interface PageEvent<Payload> {
  /** Never set; carries the type. */
  payload?: Payload;
  to: readonly WindowName[] | "all" | "sender";
  /** A window whose page still loads hears it once that is done. */
  onceLoaded?: true;
}

/** Without names, every window hears it. */
export function event<Payload = undefined>(...to: WindowName[]): PageEvent<Payload> {
  return { to: to.length > 0 ? to : "all" };
}

export function eventOnceLoaded<Payload = undefined>(...to: WindowName[]): PageEvent<Payload> {
  return { to, onceLoaded: true };
}

/** An answer in pieces to the window that asked. */
export function eventToSender<Payload>(): PageEvent<Payload> & { to: "sender" } {
  return { to: "sender" };
}

/** A new chat has no id yet and is named by the empty text. */
export type OptionalId = string | null | undefined;
