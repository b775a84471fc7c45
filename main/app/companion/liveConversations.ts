/*
 * Runs at most one live conversation and tells the page about it. `startLive` passes its checks,
 * builds a wire and puts it into `liveSession`, the variable that decides whether a conversation
 * runs; `endLive` clears it and takes the wire down. Changes of state go through
 * `broadcastLiveState` to the page and then to the followers. Changes in the job registry are
 * handed to the running wire, and a request to stop a job is taken over when it is the
 * conversation's current task.
 */
import { randomUUID } from "node:crypto";
import type { JobRecord } from "../../../common/jobs/jobRecord.ts";
import type { LiveEnded, LiveReply, LiveStateMessage } from "../../../common/voice/voiceRecords.ts";
import { createLiveWire, type LiveWire } from "../../companion/voice/live/liveWire.ts";
import { createVoiceHost } from "../../companion/voice/provider/voiceHost.ts";
import type { SettingsStore } from "../../core/settings/settingsStore.ts";
import type { TurnServices } from "../../turn/runners/turnServices.ts";
import type { ContextArea } from "../context/startContext.ts";
import type { JobsArea } from "../jobs/startJobs.ts";
import type { Program } from "../process/programFrame.ts";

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
  // Null means that none runs. The busy check, the state message and the job hooks all go by it.
  let liveSession: LiveWire | null = null;
  /** Stays after its end, so that its farewell can be waited for. */
  let liveWire: LiveWire | null = null;
  const followers: (() => void)[] = [];
  /** The question that is being asked. */
  let liveConsentPrompt: Promise<boolean> | null = null;
  const { unavailableReason, synthesize } = createVoiceHost({
    // Loads the settings at each call, so that a changed setting counts without a restart.
    loadSettings: () => settings.load(),
    busy: () => liveSession !== null,
    env,
  });

  async function startLive(): Promise<LiveReply> {
    const reason = unavailableReason();
    if (reason) return { ok: false, reason };
    // The question can stay open for long, so the saved answer is read afresh once it is closed.
    if (!(await ensureLiveConsent()) || !settings.load().liveConsentAccepted) {
      return { ok: false, reason: "no-consent" };
    }
    // Stands after the wait on purpose. Two starts can wait for the same question: the first
    // builds the wire and the second finds it here, with the same id. Nothing is awaited between
    // this check and the assignment, so no second wire can slip in.
    if (liveSession) return { ok: true, conversationId: liveSession.conversationId, alreadyRunning: true };
    if (isBusyElsewhere()) return { ok: false, reason: "busy" };

    // The idle limit is at least one minute: a setting of 0 gives 60,000 ms, and 5 gives 300,000.
    const wire = createLiveWire({
      services,
      conversationId: randomUUID(),
      destinationClearsBar,
      idleTimeoutMs: Math.max(1, settings.load().liveIdleTimeoutMins) * 60_000,
      controls: { pause: stopListening, resume: broadcastLiveState },
      // A conversation that ends by itself takes the same way out as one that the user ends.
      onEnd: () => void endLive(),
      onStateChange: broadcastLiveState,
      cutSpeech: () => tell("liveCutSpeech"),
      synthesize,
      deliverSpeech(reply) {
        // Without a chat window there is no page to play the speech, and false says that it wasn't
        // delivered.
        if (!windows.get("chat")) return false;
        tell("liveSpeak", reply);
        return true;
      },
    });
    // Set before the wire starts, so that a state change during the start already reports this
    // conversation.
    liveSession = wire;
    liveWire = wire;
    // Gives the wire the jobs that exist already. Later changes reach it through `jobs.onChange`.
    wire.syncJobs(jobs.registry.list());
    wire.live.start();
    services.record("live_start");
    broadcastLiveState();
    return { ok: true, conversationId: wire.conversationId };
  }

  function endLive(): LiveEnded {
    const wire = liveSession;
    // Ending twice does no harm: the second call finds nothing and returns a null id.
    if (!wire) return { ok: true, conversationId: null };
    // Cleared before the wire is ended, so that an `onEnd` which comes back in here stops at the
    // check above. `liveWire` keeps the reference.
    liveSession = null;
    wire.live.end();
    wire.dispose();
    stopListening();
    services.record("live_end");
    broadcastLiveState();
    return { ok: true, conversationId: wire.conversationId };
  }

  /** Live listens all the time, so that the user agrees to it once. */
  async function ensureLiveConsent(): Promise<boolean> {
    if (settings.load().liveConsentAccepted) return true;
    // Starts that come while the question is open share it instead of opening a second dialog. It
    // is cleared afterwards, so that a user who cancelled can be asked again.
    liveConsentPrompt ??= confirmLiveConsent().finally(() => {
      liveConsentPrompt = null;
    });
    return liveConsentPrompt;
  }

  async function confirmLiveConsent(): Promise<boolean> {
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
      // Must be saved before true is returned, because `startLive` reads the setting again. A
      // dialog or a save that fails counts as no consent.
      await settings.save({ liveConsentAccepted: true });
      return true;
    } catch {
      return false;
    }
  }

  function buildLiveStateMessage(): LiveStateMessage {
    if (!liveSession) return { conversationId: null, state: null, jobs: [] };
    const { conversationId, live } = liveSession;
    // Jobs begun in chats, or in an earlier live conversation, are left out.
    const isOwn = ({ origin }: JobRecord) =>
      origin.surface === "live" && origin.conversationId === conversationId;
    return { conversationId, state: live.state(), jobs: jobs.registry.list().filter(isOwn) };
  }

  // Builds the message anew each time, so it can be called from any change without arguments.
  function broadcastLiveState(): void {
    tell("liveState", buildLiveStateMessage());
    for (const run of followers) run();
  }

  jobs.onChange(() => liveSession?.syncJobs(jobs.registry.list()));
  // True tells the jobs area that the stop was dealt with here. It goes through the conversation
  // just when the id is that of its running task.
  jobs.stoppedBy((id) => {
    if (!liveSession || liveSession.live.state().runningTaskId !== id) return false;
    liveSession.live.stop();
    return true;
  });

  function resumeLive(): LiveReply {
    if (!liveSession) return { ok: false, reason: "not-active" };
    liveSession.live.resume();
    return { ok: true, conversationId: liveSession.conversationId };
  }

  return {
    startLive,
    endLive,
    resumeLive,
    buildLiveStateMessage,
    /** Runs whenever something about a conversation changed. */
    onChange: (run: () => void) => void followers.push(run),
    /** Null while none runs. */
    running: () => liveSession,
    // Asks the wire that stays after its end, since the farewell is acknowledged when
    // `liveSession` is already null. Before the first conversation it is false.
    ackSpoken: (id: string) => liveWire?.ackSpoken(id) ?? false,
  };
}
