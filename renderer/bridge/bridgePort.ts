/** What a host gives the bridge: the only ways out of a page. */
export interface BridgePort {
  /** The operating system, as the main process's runtime names it. */
  readonly platform: string;
  /** Completes with the handler's answer or fails with its message. */
  request(channel: string, args: unknown[]): Promise<unknown>;
  send(channel: string, args: unknown[]): void;
  /** Hears the payloads of a channel until the returned function is called. */
  subscribe(channel: string, handler: (payload: unknown) => void): () => void;
}
