import { randomUUID } from "node:crypto";
import type { JobRecord } from "../../../common/jobs/jobRecord.ts";
import type { LiveEnded, LiveReply, LiveStateMessage } from "../../../common/voice/voiceRecords.ts";
import { createLiveWire, type LiveWire } from "../../companion/voice/live/liveWire.ts";
import { resolveVoiceKey, voiceUnavailableReason } from "../../companion/voice/provider/speechProvider.ts";
import { synthesizeSpeech } from "../../companion/voice/provider/speechSynthesis.ts";
import type { SettingsStore } from "../../core/settings/settingsStore.ts";
import type { TurnServices } from "../../turn/runners/turnServices.ts";
import type { ContextArea } from "../context/startContext.ts";
import type { JobsArea } from "../jobs/startJobs.ts";
import type { Program } from "../process/programFrame.ts";

const mostSpokenCharacters = 2000;

export interface LiveConversationsOptions {
  services: TurnServices;
  destinationClearsBar: ContextArea["destinationClearsBar"];
  settings: SettingsStore;
  jobs: Pick<JobsArea, "registry" | "onChange" | "stoppedBy">;
  /** Ends the dictation that the conversation hears. */
  stopListening(): void;
  /** Whether another device holds a conversation through this one. */
  isBusyElsewhere?: () => boolean;
}

export type LiveConversations = ReturnType<typeof createLiveConversations>;

/** Starts and ends the one spoken conversation that can run at this desktop. */
export function createLiveConversations(
  { shell, env, windows, tell }: Program,
  {
    settings,
    services,
    destinationClearsBar,
    jobs,
    stopListening,
    isBusyElsewhere = () => false,
  }: LiveConversationsOptions,
) {
  let running: LiveWire | null = null;
  /** Stays after its end, so that its farewell can be waited for. */
  let latest: LiveWire | null = null;
  const followers: (() => void)[] = [];
  let consent: Promise<boolean> | null = null;

  async function start(): Promise<LiveReply> {
    const reason = voiceUnavailableReason(settings.load(), env);
    if (reason) return { ok: false, reason };
    consent ??= askConsent().finally(() => {
      consent = null;
    });
    if (!(await consent) || !settings.load().liveConsentAccepted) return { ok: false, reason: "no-consent" };
    if (running) return { ok: true, conversationId: running.conversationId, alreadyRunning: true };
    if (isBusyElsewhere()) return { ok: false, reason: "busy" };

    const wire = createLiveWire({
      services,
      conversationId: randomUUID(),
      destinationClearsBar,
      idleTimeoutMs: Math.max(1, settings.load().liveIdleTimeoutMins) * 60_000,
      controls: { pause: stopListening, resume: broadcast },
      onEnd: () => void end(),
      onStateChange: broadcast,
      cutSpeech: () => tell("liveCutSpeech"),
      async synthesize(text) {
        const { apiKey } = resolveVoiceKey(settings.load(), env);
        if (!apiKey) return null;
        return synthesizeSpeech({ apiKey, text: text.slice(0, mostSpokenCharacters), env });
      },
      deliver(reply) {
        if (!windows.get("chat")) return false;
        tell("liveSpeak", reply);
        return true;
      },
    });
    running = wire;
    latest = wire;
    wire.syncJobs(jobs.registry.list());
    wire.live.start();
    services.record("live_start");
    broadcast();
    return { ok: true, conversationId: wire.conversationId };
  }

  function end(): LiveEnded {
    const wire = running;
    if (!wire) return { ok: true, conversationId: null };
    running = null;
    wire.live.end();
    wire.dispose();
    stopListening();
    services.record("live_end");
    broadcast();
    return { ok: true, conversationId: wire.conversationId };
  }

  /** Live listens all the time, so that the user agrees to it once. */
  async function askConsent(): Promise<boolean> {
    if (settings.load().liveConsentAccepted) return true;
    try {
      const answer = await shell.dialogs.message(
        {
          type: "question",
          title: "Start Mivo Live?",
          message:
            "Live continuously listens through this machine's speech provider and can run read-only lookups without asking each time.",
          detail:
            "Calendar, mail, files, pull requests, and other read-only network tools may run unattended while Live is on. Dangerous actions cannot be approved by voice.",
          buttons: ["Start Live", "Cancel"],
          defaultButton: 0,
          cancelButton: 1,
        },
        windows.get("chat") ?? shell.windows.focusedWindow() ?? undefined,
      );
      if (answer !== 0) return false;
      await settings.save({ liveConsentAccepted: true });
      return true;
    } catch {
      return false;
    }
  }

  function state(): LiveStateMessage {
    if (!running) return { conversationId: null, state: null, jobs: [] };
    const { conversationId, live } = running;
    const isOwn = ({ origin }: JobRecord) =>
      origin.surface === "live" && origin.conversationId === conversationId;
    return { conversationId, state: live.state(), jobs: jobs.registry.list().filter(isOwn) };
  }

  function broadcast(): void {
    tell("liveState", state());
    for (const run of followers) run();
  }

  jobs.onChange(() => running?.syncJobs(jobs.registry.list()));
  jobs.stoppedBy((id) => {
    if (!running || running.live.state().runningTaskId !== id) return false;
    running.live.stop();
    return true;
  });

  return {
    start,
    end,
    resume(): LiveReply {
      if (!running) return { ok: false, reason: "not-active" };
      running.live.resume();
      return { ok: true, conversationId: running.conversationId };
    },
    state,
    /** Runs whenever something about a conversation changed. */
    onChange: (run: () => void) => void followers.push(run),
    /** Null while none runs. */
    running: () => running,
    ackSpoken: (id: string) => latest?.ackSpoken(id) ?? false,
  };
}
