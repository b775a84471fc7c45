/** Signs this device in at the console: the user approves it there, by a code that the program shows. */
import { setTimeout as wait } from "node:timers/promises";
import { textOf, trimmed } from "../../../common/records.ts";
import { type HttpFetch, pooledFetch } from "../../core/http/httpPool.ts";
import {
  bearerToken,
  LoginError,
  postToConsole,
  tokenOfKind,
  withoutTrailingSlashes,
} from "./consoleRequests.ts";
import { isOnOrigin, scrubVerificationUri } from "./verificationUri.ts";

/**
 * In seconds, while the three below are in milliseconds. It applies where the console names no
 * positive lifetime, and again in poll for an expiresIn of 0, so the questions stop at some point
 * either way.
 */
const defaultExpirySeconds = 600;
const defaultIntervalMs = 5000;
/**
 * Applied in both start and poll, so an interval of 0 or of a fraction of a second can't turn the
 * loop into a flood of requests.
 */
const minIntervalMs = 1000;
/**
 * Added for good at each slow_down: an interval of 5000 becomes 10000 after the first and 15000
 * after the second.
 */
const slowDownMs = 5000;
/** Until the code is there, the user can't even cancel. */
const startTimeoutMs = 30_000;
/** A changing network or a machine that wakes up may lose a question or two, which mustn't cost the user's approval. */
const maxLostQuestions = 2;

/**
 * What start gives and poll needs. The deviceCode is what poll trades for the keys; the userCode
 * is only for the user's eyes.
 */
export interface DeviceAuthorization {
  deviceCode: string;
  /** The pairing code. */
  userCode: string;
  verificationUri: string;
  /** Opened in the browser; never with the pairing code. */
  verificationUriComplete: string;
  /** Seconds. */
  expiresIn: number;
  /** Milliseconds between two questions. */
  interval: number;
}

export interface LoginResult {
  apiKey: string;
  managementToken: string;
  managementRefreshToken: string;
  workspaceId: string;
  workspaceName: string;
}

/**
 * The deviceCode stays out, since whoever shows the pending login has no need of it and it is what
 * fetches the keys.
 */
export type PendingLogin = Omit<DeviceAuthorization, "deviceCode" | "interval"> & { handoffDelayMs: number };

export interface DeviceLoginOptions {
  consoleUrl: string;
  /** The name of the key that the console makes. */
  keyName?: string;
  fetch?: HttpFetch;
  openExternal(url: string): unknown;
  now?: () => number;
  /** May end early once the signal is aborted. */
  sleep?(ms: number, signal?: AbortSignal): Promise<unknown>;
  /** How long the code is shown before the browser covers it. */
  handoffDelayMs?: number;
  /** Ends the first request, which asks for the code, when the console doesn't answer. */
  startLimit?: () => AbortSignal;
}

/**
 * run is the whole way: start, onPending, the browser, then poll. One signal goes through all of
 * it.
 */
export interface DeviceLogin {
  start(signal?: AbortSignal): Promise<DeviceAuthorization>;
  poll(authorization: DeviceAuthorization, signal?: AbortSignal): Promise<LoginResult>;
  run(options: { onPending(pending: PendingLogin): void; signal?: AbortSignal }): Promise<LoginResult>;
}

/**
 * The default sleep swallows the rejection of an aborted wait, so it merely ends early. Code that
 * sleeps must therefore look at the signal itself afterwards.
 */
export function createDeviceLogin({
  consoleUrl,
  keyName = "Morvane Mivo",
  fetch = pooledFetch,
  openExternal,
  now = Date.now,
  sleep = (ms, signal) => wait(ms, undefined, { signal }).catch(() => {}),
  handoffDelayMs = 2000,
  startLimit = () => AbortSignal.timeout(startTimeoutMs),
}: DeviceLoginOptions): DeviceLogin {
  const base = withoutTrailingSlashes(consoleUrl);

  // A request that fails after its signal was aborted is reported as a cancelled login, whatever
  // the network error was. Other errors pass unchanged.
  async function post(path: string, body: Record<string, string>, signal?: AbortSignal) {
    try {
      return await postToConsole(`${base}${path}`, body, { fetch, signal });
    } catch (error) {
      failIfCancelled(signal);
      throw error;
    }
  }

  const start: DeviceLogin["start"] = async (signal) => {
    const limit = startLimit();
    // The limit covers this first request alone; poll gets the caller's signal without it.
    const either = signal ? AbortSignal.any([signal, limit]) : limit;
    // post sees only the joined signal and calls a timeout "cancelled" too. So the two are told
    // apart here: if the limit ran out and the user didn't cancel, the error becomes start_failed.
    // If both are aborted, the cancellation wins.
    const { ok, answer } = await post("/auth/agent/device", { keyName }, either).catch((error) => {
      if (signal?.aborted || !limit.aborted) throw error;
      throw new LoginError("start_failed", "The Console didn't answer. Please try again.");
    });
    const deviceCode = textOf(answer.deviceCode);
    const userCode = textOf(answer.userCode);
    const address = textOf(answer.verificationUriComplete);
    if (!ok || !deviceCode || !userCode || !address) {
      throw new LoginError("start_failed", "Console returned an incomplete authorization.");
    }
    // This address will be opened in the browser, so an answer that points to another origin ends
    // the login before the user sees anything.
    if (!isOnOrigin(address, base)) {
      throw new LoginError(
        "bad_verification_uri",
        "Verification URL is not on the configured Console origin.",
      );
    }
    // The console counts in seconds: 5 gives 5000. A missing, negative or unreadable value gives 0
    // and so the default of 5000, while 0.5 gives 500, which is raised to 1000 below.
    const intervalMs = positive(answer.interval) * 1000 || defaultIntervalMs;
    return {
      deviceCode,
      userCode,
      verificationUri: textOf(answer.verificationUri) || base,
      verificationUriComplete: scrubVerificationUri(address, userCode),
      expiresIn: positive(answer.expiresIn) || defaultExpirySeconds,
      interval: Math.max(minIntervalMs, intervalMs),
    };
  };

  const poll: DeviceLogin["poll"] = async ({ deviceCode, expiresIn, interval }, signal) => {
    let waitMs = Math.max(minIntervalMs, interval || 0);
    // The lifetime counts from the call of poll, not from the moment the code was issued.
    const deadline = now() + (expiresIn || defaultExpirySeconds) * 1000;
    // Counts the failed requests in a row, not those of the whole login.
    for (let lost = 0; ; ) {
      failIfCancelled(signal);
      // Checked before the wait, so the last question may go out up to one wait after the
      // deadline.
      if (now() >= deadline) {
        throw new LoginError("expired_token", "The login request expired. Please try again.");
      }
      await sleep(waitMs, signal);
      // The sleep may have ended because of an abort; without this second check one more question
      // would go out.
      failIfCancelled(signal);
      let reply: Awaited<ReturnType<typeof post>>;
      try {
        reply = await post("/auth/agent/token", { deviceCode }, signal);
      } catch (error) {
        // With a maximum of 2, the first and second failure in a row are passed over and the third
        // is thrown. A cancellation is thrown at once.
        if (signal?.aborted || ++lost > maxLostQuestions) throw error;
        continue;
      }
      lost = 0;
      const { status, answer } = reply;
      // A 200 without a token isn't a success: it falls through to the error codes, and with no
      // code named it counts as temporarily_unavailable, so the loop asks again.
      if (status === 200 && answer.access_token) return loginResult(answer);
      const code = textOf(answer.error) || "temporarily_unavailable";
      if (code === "slow_down") waitMs += slowDownMs;
      else if (code !== "authorization_pending" && code !== "temporarily_unavailable") {
        // Any other code, such as access_denied, is final: asking again wouldn't change the
        // answer.
        throw new LoginError(code, textOf(answer.error_description) || `Login failed: ${code}`);
      }
    }
  };

  return {
    start,
    poll,
    async run({ onPending, signal }) {
      const authorization = await start(signal);
      const { userCode, verificationUri, verificationUriComplete, expiresIn } = authorization;
      // Comes before the browser opens, so the code is there to compare with the page.
      onPending({ userCode, verificationUri, verificationUriComplete, expiresIn, handoffDelayMs });
      if (handoffDelayMs > 0) await sleep(handoffDelayMs, signal);
      // A cancelled wait ends early without an error, and the browser mustn't open for a login
      // that is over.
      failIfCancelled(signal);
      try {
        // The await brings a rejected promise into the catch as well as a direct throw. Polling
        // goes on in both cases.
        await openExternal(verificationUriComplete);
      } catch {
        // The page shows the address as well.
      }
      return poll(authorization, signal);
    },
  };
}

/**
 * All or nothing: a missing key, workspace or management token throws with its own code, so no
 * half login is ever returned. Only the workspace's name isn't checked.
 */
function loginResult(answer: Record<string, unknown>): LoginResult {
  const apiKey = bearerToken(answer.token_type, answer.access_token, "apiKey");
  if (!apiKey) throw new LoginError("invalid_key", "Console returned an invalid API key.");
  const workspaceId = textOf(answer.workspace_id).trim();
  if (!workspaceId) {
    throw new LoginError("invalid_workspace", "Console did not bind this API key to a workspace.");
  }
  const managementToken = bearerToken(answer.management_token_type, answer.management_token, "management");
  const managementRefreshToken = tokenOfKind(answer.management_refresh_token, "managementRefresh");
  if (!managementToken || !managementRefreshToken) {
    throw new LoginError("invalid_management_token", "Console did not return valid management credentials.");
  }
  return {
    apiKey,
    managementToken,
    managementRefreshToken,
    workspaceId,
    workspaceName: trimmed(answer.workspace_name),
  };
}

/**
 * The code "cancelled" is the one that the login handlers leave out of the failure telemetry.
 */
function failIfCancelled(signal?: AbortSignal): void {
  if (signal?.aborted) throw new LoginError("cancelled", "Login cancelled.");
}

/** 0 for anything but a positive number. */
function positive(value: unknown): number {
  // Number also takes text, so "5" counts as 5. Null and "" become 0, other text becomes NaN, and
  // Infinity is refused too.
  const number = Number(value);
  return Number.isFinite(number) && number > 0 ? number : 0;
}
