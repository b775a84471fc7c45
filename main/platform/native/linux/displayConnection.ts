/** The connection to an X11 display: its requests as promises, and properties of its windows. */
import x11, { type Display, type Requests } from "x11";
import { errorText } from "../../../../common/records.ts";
import type { Unsubscribe } from "../../desktopShell.ts";
import { Emitter } from "../../emitter.ts";

/** What the display tells of. Windows and atoms are numbers there. */
export interface DisplayEvents {
  CreateNotify: [{ wid: number; overrideRedirect: boolean | number }];
  PropertyNotify: [{ wid: number; atom: number }];
  MapNotify: [{ wid: number }];
  DestroyNotify: [{ wid: number }];
  ShapeNotify: [{ window: number; kind: number; shaped: boolean | number }];
  KeyPress: [KeyEvent];
  KeyRelease: [KeyEvent];
  MappingNotify: [unknown];
}

export interface KeyEvent {
  keycode: number;
  /** Modifiers and buttons that were down before. */
  buttons: number;
  time: number;
}

export interface DisplayOptions {
  /** Its name, such as ":0". */
  name: string;
  log(line: string): void;
  /** The display has gone: the user logged off. */
  onGone(): void;
}

/** "Bad window" and "Bad drawable": any window can go between two requests. */
const errorsOfGoneWindows = new Set<unknown>([3, 9]);

export type DisplayConnection = Awaited<ReturnType<typeof connectToDisplay>>;

export async function connectToDisplay({ name, log, onGone }: DisplayOptions) {
  const display = await ask<Display>(x11, "createClient", { display: name });
  const { client } = display;
  const root = display.screen[0]?.root ?? 0;
  const events = new Emitter<DisplayEvents>();
  let isOpen = true;

  // Without a listener an error would be thrown.
  client.on("error", (error: Error & { error?: number }) => {
    if (!errorsOfGoneWindows.has(error.error)) log(`The display refused a request: ${errorText(error)}`);
  });
  client.on("end", () => {
    if (isOpen) onGone();
    isOpen = false;
  });
  client.on("event", (event: { name: keyof DisplayEvents }) => {
    if (isOpen) events.emit(event.name, event as never);
  });

  /** The answer to a request, or its failure, which requests without an answer have, too. */
  function call<T = void>(request: string, ...args: unknown[]): Promise<T> {
    return isOpen ? ask<T>(client, request, ...args) : Promise.reject(new Error("The display has gone."));
  }

  /** A request whose failure only means that its window has gone. */
  function tell(request: string, ...args: unknown[]): void {
    call(request, ...args).catch(() => {});
  }

  /** An atom's number; the package remembers them. */
  const atom = (text: string) => call<number>("InternAtom", false, text);

  async function read(window: number, property: string): Promise<Buffer> {
    try {
      const name = await atom(property);
      return (await call<{ data: Buffer }>("GetProperty", 0, window, name, 0, 0, 4096)).data;
    } catch {
      return Buffer.alloc(0);
    }
  }

  return {
    root,
    keycodes: { min: display.min_keycode, max: display.max_keycode },
    call,
    tell,
    atom,
    /** An extension of the display, or null where it has none of that name. */
    extension: (text: string) => call<Requests>("require", text).catch(() => null),
    newId: () => (client.AllocID as () => unknown)() as number,
    on<E extends keyof DisplayEvents>(
      event: E,
      listener: (...values: DisplayEvents[E]) => void,
    ): Unsubscribe {
      return events.on(event, listener);
    },
    /** The bytes of a window's property; none when it has no such property or has gone. */
    read,
    readNumbers: async (window: number, property: string) => numbers(await read(window, property)),
    async write(window: number, property: string, type: string, values: readonly number[]): Promise<void> {
      const data = Buffer.from(Uint32Array.from(values).buffer);
      const [name, kind] = await Promise.all([atom(property), atom(type)]);
      await call("ChangeProperty", 0, window, name, kind, 32, data);
    },
    async writeText(window: number, property: string, text: string): Promise<void> {
      const [name, kind] = await Promise.all([atom(property), atom("UTF8_STRING")]);
      await call("ChangeProperty", 0, window, name, kind, 8, Buffer.from(text));
    },
    /** Asks the window manager something about a window. */
    async askManager(window: number, message: string, values: readonly number[]): Promise<void> {
      tell("SendClientMessage", root, window, await atom(message), 32, values);
    },
    close(): void {
      if (!isOpen) return;
      isOpen = false;
      (client.terminate as () => void)();
    },
  };
}

/** Calls a member of the package; also for what it answers on its own. */
export function ask<T = void>(target: object, name: string, ...args: unknown[]): Promise<T> {
  return new Promise((resolve, reject) => {
    const member = (target as Record<string, (...args: unknown[]) => void>)[name];
    member?.call(target, ...args, (error: Error | null, value: T) => {
      if (error) reject(error);
      else resolve(value);
      // Tells the package that the failure has been dealt with.
      return true;
    });
  });
}

function numbers(data: Buffer): number[] {
  return Array.from({ length: data.length >> 2 }, (_, index) => data.readUInt32LE(index * 4));
}
