/** The little that is used of the package, which has no types of its own. */
declare module "x11" {
  /** Requests by their names in the protocol; each takes a callback last, also one that has no answer. */
  export interface Requests {
    [name: string]: (...args: unknown[]) => void;
  }
  interface Client extends Requests {
    on(event: string, listener: (value: never) => void): void;
    off(event: string, listener: (value: never) => void): void;
  }
  export interface Display {
    client: Client;
    screen: { root: number }[];
    min_keycode: number;
    max_keycode: number;
  }
  const x11: { createClient: (...args: unknown[]) => void };
  export default x11;
}
