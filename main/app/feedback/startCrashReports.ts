/*
 * Gathers crashes from three sources into one reporter: uncaught errors of the main process, page
 * or helper processes that are gone, and errors that a page reports itself. Each source builds an
 * Error and a name for the place, and hands both to the same crashReporter. The reporter gets
 * callbacks for consent, diagnostics, sending, telemetry and logging.
 */
import { textOf } from "../../../common/records.ts";
import { pooledFetch } from "../../core/http/httpPool.ts";
import { telemetryConsent } from "../../core/settings/sharing.ts";
import type { Program } from "../process/programFrame.ts";
import type { SettingsArea } from "../settings/startSettings.ts";
import type { TelemetryArea } from "../telemetry/startTelemetry.ts";
import { crashKinds, createCrashReporter } from "./crashReporter.ts";
import { feedbackUrl } from "./feedbackUrl.ts";
import { sendFeedback } from "./sendFeedback.ts";

/** Follows the crashes of all processes of the program, as long as the user shares them. */
export function startCrashReports(
  { shell, env, writeLog, pages }: Program,
  { settings, telemetry }: { settings: SettingsArea; telemetry: TelemetryArea },
): void {
  const { version: appVersion, platform, arch } = shell.app;
  const crashReporter = createCrashReporter({
    // A function rather than a value, so the settings are loaded anew whenever the reporter asks
    // for consent.
    enabled: () => telemetryConsent(settings.store.load()).productAnalytics,
    diagnostics: () => ({ appVersion, platform, arch }),
    foldHome: telemetry.foldHome,
    async submit(crash) {
      const { ok, message } = await sendFeedback(crash, pooledFetch, feedbackUrl(env));
      // sendFeedback tells of a refusal in its result, so it is turned into a rejection here for
      // the reporter to notice.
      if (!ok) throw new Error(message);
    },
    capture: telemetry.recordException,
    log: writeLog,
  });

  function processGone(type: string, name: string, reason: string, exitCode: number): void {
    // An end whose reason isn't among crashKinds goes no further.
    if (!crashKinds.has(reason)) return;
    void crashReporter(new Error(`${type} process gone: ${reason} (exit code ${exitCode})`), name);
  }

  shell.app.on("uncaughtError", (error, waitFor) => {
    waitFor(crashReporter(error, "main"));
    // The report has just been counted, and there is no later time for that.
    waitFor(telemetry.flush());
  });
  shell.app.on("pageProcessGone", (reason, exitCode) =>
    processGone("renderer", "renderer", reason, exitCode),
  );
  shell.app.on("helperProcessGone", (type, reason, exitCode) =>
    processGone(type, type || "child", reason, exitCode),
  );
  pages.handle("reportRenderError", (_, { name, message, stack, surface }) => {
    // The name and stack of the page replace those of the new Error, whose own stack would only
    // point at this handler.
    const error = Object.assign(new Error(textOf(message) || "Renderer error"), {
      name: textOf(name) || "Error",
      stack: textOf(stack),
    });
    // The page may send anything here, so a string is cut to 40 characters: "chat" gives
    // "renderer:chat", and a missing surface gives "renderer:window".
    const place = typeof surface === "string" ? surface.slice(0, 40) : "window";
    return crashReporter(error, `renderer:${place}`);
  });
}
