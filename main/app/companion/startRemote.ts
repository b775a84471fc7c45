/*
 * Connects this desktop to the remote service: it supplies the configuration, passes on answers
 * and job lists, and handles what the pages ask or change. Settings are loaded anew whenever they
 * are needed, so a saved change counts at the next sync without building the service again. A
 * change from a page goes through `handleSetRemote`, which has a new relay address checked and, if
 * need be, confirmed before it is saved. The first sync comes after the handlers, listeners and
 * quit hook are set up, and the present jobs are published last.
 */
import { hostname } from "node:os";
import { makerEndpoints } from "../../../common/makerEndpoints.ts";
import { errorText, isRecord, textOf, trimmed } from "../../../common/records.ts";
import type { RemotePatch } from "../../../common/remote/remoteStatus.ts";
import { clipText } from "../../../common/text/text.ts";
import { rejectedFrameLogger } from "../../companion/remote/protocol/rejectedFrameLogger.ts";
import { createRemoteService, type RemoteService } from "../../companion/remote/remoteService.ts";
import { createVoiceHost } from "../../companion/voice/provider/voiceHost.ts";
import { isRelayUrlAllowed, resolveRelayUrl } from "../../core/settings/serviceConnection.ts";
import type { AgentJobs } from "../../jobs/agents/agentJobs.ts";
import type { TurnServices } from "../../turn/runners/turnServices.ts";
import type { AccountArea } from "../account/startAccount.ts";
import type { ContextArea } from "../context/startContext.ts";
import type { JobsArea } from "../jobs/startJobs.ts";
import type { Program } from "../process/programFrame.ts";
import type { SettingsArea } from "../settings/startSettings.ts";

const maxDeviceNameLength = 48;

export interface RemoteOptions {
  settings: SettingsArea;
  services: TurnServices;
  jobs: JobsArea;
  agents: Pick<AgentJobs, "answerJobQuestion"> | null;
  account: AccountArea | null;
  destinationClearsBar: ContextArea["destinationClearsBar"];
  /** A spoken conversation runs at this desktop. */
  busy(): boolean;
}

/** The user's other devices: they may run tasks here, and see how this one's work goes. */
export function startRemote(program: Program, options: RemoteOptions): RemoteService {
  const { shell, env, writeLog, pages, tell, atQuit } = program;
  const { settings, services, jobs, agents, account, destinationClearsBar, busy } = options;
  const { store } = settings;
  const load = () => store.load();

  // Called by the service whenever it needs the configuration. An empty device name falls back to
  // the host name, and sharing needs a saved `true`: a setting that was never made counts as off.
  function remoteConfig() {
    const { managementToken, deviceId, deviceName, remoteEnabled } = load();
    return {
      relayUrl: resolveRelayUrl({ saved: load(), env }),
      managementToken,
      deviceId,
      deviceName: deviceName || hostname(),
      isSharing: remoteEnabled === true,
    };
  }

  const remoteService = createRemoteService({
    services,
    platform: shell.app.platform,
    getConfig: remoteConfig,
    saveAllowlist: (rules) => void store.addAllowlistRules(rules),
    // A missing account and an empty token both become null, so the service has one value to check
    // for "no token".
    renewToken: async () => (await account?.renewManagementToken()) || null,
    onJobAnswer: (answer) => agents?.answerJobQuestion(answer) ?? false,
    onInvalidFrame: rejectedFrameLogger(writeLog),
    onPresence: () => tell("remotePresence", remoteService.status()),
    onError: (detail) =>
      writeLog(
        `morvane-mivo: relay error: ${clipText(textOf(detail.message ?? detail.error ?? detail.code))}`,
      ),
    destinationClearsBar,
    liveAudio: createVoiceHost({ loadSettings: load, busy, env }),
  });

  /** Says why the user's devices can't be led there, if they can't. */
  async function relayError(text: string): Promise<string | null> {
    // Empty text passes here, and again below as a known address, so clearing the field is allowed
    // without a question.
    if (text && !isRelayUrlAllowed(text)) {
      return "Relay URL must be HTTPS (or http://localhost for local dev).";
    }
    // Addresses that are accepted without asking. The saved one is among them, so sending the same
    // settings again opens no dialog. The second variable counts only if the first is blank.
    const known = [
      "",
      makerEndpoints.relay,
      trimmed(env.MORVANE_REMOTE_RELAY_URL) || trimmed(env.MORVANE_MIVO_RELAY_URL),
      load().remoteRelayUrl,
    ];
    if (known.includes(text) || text.startsWith("http://") || (await confirmRelayChange(text))) return null;
    return "Relay change cancelled.";
  }

  /** The user's sign-in goes along to the relay. */
  async function confirmRelayChange(url: string): Promise<boolean> {
    // Cancel is button 0, the default, and also the result if the dialog fails. Only a choice of
    // button 1 counts as consent.
    const answer = await shell.dialogs
      .message({
        type: "warning",
        title: "Change remote relay server?",
        message: "Change the Morvane remote relay server?",
        detail: `Mivo will connect your devices through:\n\n${url}\n\nYour Morvane management token is sent to this server to authenticate your devices. Your inference API key is not. Only continue if you trust this address.`,
        buttons: ["Cancel", "Use this relay"],
        defaultButton: 0,
        cancelButton: 0,
      })
      .catch(() => 0);
    return answer === 1;
  }

  pages.handle("remoteStatus", remoteService.status);
  pages.handle("stopIncoming", (_, id): true => {
    remoteService.stopIncoming(textOf(id));
    return true;
  });
  pages.handle("setRemote", (_, given) => handleSetRemote(given));

  // Takes each field by itself, so a refused relay doesn't hold back the rest. If a page sends a
  // new name and a new relay and the user cancels the dialog, the name is saved, the old relay
  // stays, and `error` says "Relay change cancelled."
  async function handleSetRemote(given: unknown) {
    const { remoteEnabled, remoteRelayUrl, deviceName } = isRecord(given) ? given : {};
    const patch: RemotePatch = {};
    if (typeof remoteEnabled === "boolean") patch.remoteEnabled = remoteEnabled;
    // A name of 60 characters is cut to its first 48. A blank one isn't put into the patch, so the
    // saved name stays.
    const name = trimmed(deviceName).slice(0, maxDeviceNameLength);
    if (name) patch.deviceName = name;
    // Null means that the page said nothing about the relay. An empty string is a value of its own
    // and is saved.
    const url = typeof remoteRelayUrl === "string" ? remoteRelayUrl.trim() : null;
    const error = url === null ? null : await relayError(url);
    if (url !== null && !error) patch.remoteRelayUrl = url;
    await settings.changes.change(patch, ["remote devices", "notice"]);
    return { status: remoteService.status(), settings: settings.currentSettingsView(), error };
  }

  const syncRemote = () => {
    remoteService.sync();
    tell("remotePresence", remoteService.status());
  };
  settings.changes.on("remote devices", syncRemote);
  settings.changes.on("voice", remoteService.followVoice);
  jobs.onChange(() => remoteService.publishJobs(jobs.registry.list()));
  // Tells the jobs area whether the stopped job came from another device, and stops it at the
  // remote service only in that case.
  jobs.stoppedBy((id) => {
    const isIncoming = remoteService.status().incoming.some(({ sessionId }) => sessionId === id);
    if (isIncoming) remoteService.stopIncoming(id);
    return isIncoming;
  });
  atQuit("remote devices", remoteService.close);
  // A failed first sync is only logged, so the program still starts and the caller still gets the
  // service.
  try {
    syncRemote();
  } catch (error) {
    writeLog(`morvane-mivo: remote sync failed: ${errorText(error)}`);
  }
  // Hands over the jobs as they stand now, without waiting for the next change.
  remoteService.publishJobs(jobs.registry.list());
  return remoteService;
}
