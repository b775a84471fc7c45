/** Receives the answer of a sign-in page through a link of the program's own, which the system hands over. */
import type { ConnectorAuth } from "../../../common/connectors/connectorEntry.ts";
import { deferred, type SignInCallback, signInTimedOut, signInTimeoutMs } from "./signInCallback.ts";

export const appUrlScheme = "morvane-mivo";
export const schemeCallbackUrl = `${appUrlScheme}://oauth/callback`;

/** What is needed of the desktop's program object. */
export interface SchemeHost {
  readonly isPackaged: boolean;
  takeSingleInstanceLock(): boolean;
  /**
   * False means that the system didn't accept the registration; the receiver is then reported as
   * unsupported.
   */
  registerUrlScheme(scheme: string, options?: { execPath?: string; args?: readonly string[] }): boolean;
  /**
   * Both forms return the function that removes the listener, which dispose relies on.
   */
  on(event: "openUrl", listener: (url: string) => void): () => void;
  on(event: "secondInstance", listener: (argv: readonly string[]) => void): () => void;
}

export type SchemeCallbackReceiver = UnsupportedReceiver | SupportedReceiver;

export interface UnsupportedReceiver {
  supported: false;
  /** A sentence for the user. */
  reason: string;
}

export interface SupportedReceiver {
  supported: true;
  /**
   * "no-matching-flow" is a well-formed link whose state nobody waits for: unknown, already
   * answered, timed out or closed.
   */
  deliver(url: string): "not-a-callback" | "delivered" | "no-matching-flow";
  callbackFactory(options: { state: string; timeoutMs?: number }): SignInCallback;
  dispose(): void;
}

interface PendingSignIn {
  resolve(answer: Record<string, string>): void;
  timer: NodeJS.Timeout;
}

export function createProtocolCallbackReceiver({
  app,
  platform = process.platform,
  execPath = process.execPath,
  projectPath,
}: {
  app: SchemeHost;
  platform?: NodeJS.Platform;
  execPath?: string;
  projectPath?: string;
}): SchemeCallbackReceiver {
  const unreachable: UnsupportedReceiver = {
    supported: false,
    reason: `Signing this connector in needs a ${appUrlScheme}:// link, which Mivo cannot receive on ${platform}.`,
  };
  if (platform !== "darwin" && platform !== "win32") return unreachable;
  // On Windows a link arrives as an argument of a newly started copy, and the running one learns
  // of it through "secondInstance". A copy without the lock would wait in vain, so it gives up
  // before it registers anything.
  if (platform === "win32" && !app.takeSingleInstanceLock()) {
    return {
      supported: false,
      reason:
        "Another copy of Mivo is already running and will receive the sign-in; connect from that window.",
    };
  }
  const { scheme, path, args } = protocolClientRegistration({
    platform,
    execPath,
    isPackaged: app.isPackaged,
    projectPath,
  });
  // Not every host can be the handler of links.
  if (!app.registerUrlScheme(scheme, path ? { execPath: path, args } : undefined)) return unreachable;

  // Sign-ins under way, by their state value. Several can wait at once, and each link finds its
  // own through the state it brings back.
  const pending = new Map<string, PendingSignIn>();
  const deliver: SupportedReceiver["deliver"] = (url) => {
    const answer = parseSchemeCallback(url);
    if (!answer) return "not-a-callback";
    // A link without a state looks up the empty text, which callbackFactory refuses as a key, so
    // it can't match.
    const signIn = pending.get(answer.state ?? "");
    if (!signIn) return "no-matching-flow";
    // Removed before it is resolved: the same link delivered twice gives "delivered" and then
    // "no-matching-flow".
    pending.delete(answer.state ?? "");
    clearTimeout(signIn.timer);
    signIn.resolve(answer);
    return "delivered";
  };
  // One system hands over the link itself, the other a whole command line in which it must be
  // found. Where there is none, the empty text is no URL, and deliver answers "not-a-callback".
  const stopListening =
    platform === "darwin"
      ? app.on("openUrl", (url) => void deliver(url))
      : app.on("secondInstance", (argv) => void deliver(findSchemeCallback(argv) ?? ""));

  return {
    supported: true,
    deliver,
    callbackFactory({ state, timeoutMs = signInTimeoutMs }) {
      if (!state) throw new Error("A custom-scheme sign-in requires a state value.");
      const { promise, resolve, reject } = deferred<Record<string, string>>();
      // The entry goes first, so that a link which comes too late is reported as unmatched.
      const timer = setTimeout(() => {
        pending.delete(state);
        reject(new Error(signInTimedOut));
      }, timeoutMs).unref();
      pending.set(state, { resolve, timer });
      return {
        ready: Promise.resolve(schemeCallbackUrl),
        result: promise,
        // Gives the sign-in up without settling its result; whoever closes it must not go on
        // waiting for an answer.
        close() {
          clearTimeout(timer);
          pending.delete(state);
        },
      };
    },
    // Clears the timers as well, so sign-ins that are still pending neither resolve nor time out
    // afterwards.
    dispose() {
      for (const { timer } of pending.values()) clearTimeout(timer);
      pending.clear();
      stopListening();
    },
  };
}

/** How the program makes itself known to the system as the one for its links. */
export function protocolClientRegistration({
  platform,
  execPath,
  isPackaged,
  projectPath = ".",
}: {
  platform: NodeJS.Platform;
  execPath: string;
  isPackaged: boolean;
  projectPath?: string;
}): { scheme: string; path?: string; args?: string[] } {
  const scheme = appUrlScheme;
  if (platform !== "win32") return { scheme };
  // Unpackaged, the executable is only the runtime and has to be told which project to start.
  if (!isPackaged) return { scheme, path: execPath, args: [projectPath] };
  // The installer's own starter stays where it is when an update moves the program.
  const parts = execPath.split(/[\\/]/);
  // With "C:\Apps\mivo\app-1\Mivo.exe" the program is "Mivo.exe", and dropping the last two parts
  // gives "C:\Apps\mivo\Update.exe". The fallback name serves a path that ends in a separator,
  // whose last part is empty.
  const program = parts.at(-1) || "Mivo.exe";
  const path = [...parts.slice(0, -2), "Update.exe"].join("\\");
  // Windows puts the link in place of %1; the quotes keep it together as one argument.
  return { scheme, path, args: ["--processStart", program, "--process-start-args", '"%1"'] };
}

export function parseSchemeCallback(value: string): Record<string, string> | null {
  if (!URL.canParse(value)) return null;
  const { protocol, host, pathname, searchParams } = new URL(value);
  const isCallback = protocol === `${appUrlScheme}:` && host === "oauth" && /^\/callback\/?$/.test(pathname);
  return isCallback ? Object.fromEntries(searchParams) : null;
}

/**
 * Looks at every value, because the link's place among the arguments isn't fixed.
 */
export function findSchemeCallback(values: readonly string[]): string | null {
  return values.find((value) => parseSchemeCallback(value) !== null) ?? null;
}

/** Why the answer of a connector's sign-in page can't be received here, or null. */
export function redirectBlockReason(
  { redirectPolicy }: Pick<ConnectorAuth, "redirectPolicy">,
  receiver: SchemeCallbackReceiver,
): string | null {
  // Without a policy nothing stands in the way. "https-only" is refused whatever the receiver can
  // do; for any other policy the receiver decides.
  if (!redirectPolicy) return null;
  if (redirectPolicy === "https-only") {
    return "This connector needs an HTTPS redirect, which Mivo cannot serve yet.";
  }
  return receiver.supported ? null : receiver.reason;
}
