/** The user's D-Bus, over which the parts of a Linux desktop talk. */
import type { Socket } from "node:net";
import { type MessageBus, sessionBus } from "dbus-native";
import type { Unsubscribe } from "../../desktopShell.ts";

/** How long a service of the desktop may take to answer. */
export const answerTimeoutMs = 3000;

const signalMessage = 4;

export interface Signal {
  path: string;
  interface: string;
  member: string;
  body: unknown[];
}

/** Fails where there is none. */
export async function connectToBus(env: NodeJS.ProcessEnv, onGone: () => void): Promise<MessageBus> {
  const busAddress =
    env.DBUS_SESSION_BUS_ADDRESS ?? (env.XDG_RUNTIME_DIR && `unix:path=${env.XDG_RUNTIME_DIR}/bus`);
  if (!busAddress) throw new Error("The desktop has no D-Bus.");
  const bus = sessionBus({ busAddress, plainValues: true });
  const failed = new Promise<never>((_, reject) => {
    bus.connection.on("error", reject);
    bus.connection.on("close", () => reject(new Error("The D-Bus has gone.")));
  });
  failed.catch(onGone);
  await Promise.race([bus.getId(), failed]);
  return bus;
}

/**
 * Ends a connection without waiting for the bus to end it, too: each service that the bus starts keeps it open for as long
 * as that runs.
 */
export function disconnect({ connection }: MessageBus): void {
  (connection.stream as Socket).destroySoon();
}

/** Hears the signals of a match rule. */
export async function hearSignals(
  bus: MessageBus,
  { path, interface: from, member }: Partial<Omit<Signal, "body">>,
  listener: (signal: Signal) => void,
): Promise<Unsubscribe> {
  const wanted = { path, interface: from, member };
  const fits = (message: Partial<Signal>) =>
    Object.entries(wanted).every(([key, value]) => !value || message[key as keyof Signal] === value);
  const hear = (message: Partial<Signal> & { type?: number }) => {
    if (message.type === signalMessage && fits(message))
      listener({ ...message, body: message.body ?? [] } as Signal);
  };
  bus.connection.on("message", hear);
  const terms = Object.entries(wanted).flatMap(([key, value]) => (value ? [`${key}='${value}'`] : []));
  const watch = await bus.watch(["type='signal'", ...terms].join());
  return () => {
    bus.connection.off("message", hear);
    // A connection that has gone watches nothing any more.
    watch.remove().catch(() => {});
  };
}
