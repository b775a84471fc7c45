/** The voice of the chat window: answers to what was dictated are read aloud, and spoken conversations are held. */
import type { PageApi } from "../../../../common/pages/channels/pageChannels.ts";
import type { LiveStateMessage } from "../../../../common/voice/voiceRecords.ts";
import type { SettingsState } from "../../../shared/slices/settings.ts";
import { createStore, type Store } from "../../../shared/state/store.ts";
import { dictationErrorText } from "../../../shared/voice/dictationClient.ts";
import { createLiveSpeechPlayer } from "./liveSpeechPlayer.ts";
import { createSpokenReplyPlayer, speechDefaults } from "./spokenReplyPlayer.ts";

const errorMs = 6000;

export interface VoiceState {
  /** Null until it was asked for. */
  liveMode: LiveStateMessage | null;
  /** What is being said to the running conversation. */
  liveTranscript: string;
  liveErr: string;
}

/** What the window's voice goes by. */
export interface VoiceContext {
  api: PageApi;
  store: Pick<Store<ShownChat>, "get" | "subscribe">;
  schedule(action: () => void, ms: number): () => void;
  /** The current chat answers what was dictated. */
  voiceTurn: boolean;
}

interface ShownChat extends SettingsState {
  view: string;
  shownSession: string | null;
  foregroundSession: string | null;
}

export type Voice = ReturnType<typeof createVoice>;

export function createVoice(context: VoiceContext) {
  const { api, store: chat, schedule } = context;
  const store = createStore<VoiceState>({ liveMode: null, liveTranscript: "", liveErr: "" });
  const replies = createSpokenReplyPlayer(api);
  const live = createLiveSpeechPlayer(api, {
    onTranscript: (liveTranscript) => store.set({ liveTranscript }),
    onError: (reason) => fail(reason, "Live dictation dropped — toggle Live to reconnect."),
  });
  let forgetError = () => {};

  function fail(reason: string, fallback: string): void {
    store.set({ liveErr: dictationErrorText(reason, fallback) });
    forgetError();
    forgetError = schedule(() => store.set({ liveErr: "" }), errorMs);
  }

  function followLive(liveMode: LiveStateMessage): void {
    store.set({ liveMode });
    // What is read aloud would drown the conversation, and its controls are hidden meanwhile.
    if (liveMode.state?.active && replies.store.get().replies.playing) replies.dispatch({ type: "stop" });
    if (liveMode.state?.active && liveMode.state.listening) {
      store.set({ liveErr: "" });
      live.startMic();
    } else {
      live.stopMic();
      store.set({ liveTranscript: "" });
    }
  }

  function followShown(state: ShownChat): void {
    replies.dispatch({ type: "session", sessionId: servedSession(state) });
    if (state.settings) replies.followDefaults(speechDefaults(state.settings));
  }

  return {
    store,
    replies,
    live,
    async toggleLive(): Promise<void> {
      if (isLiveActive(store.get())) {
        live.stopMic();
        await api.liveEnd().catch(() => {});
        return;
      }
      const reply = await api.liveStart().catch(() => ({ ok: false as const, reason: "error" }));
      if (reply.ok) live.startMic();
      else if (reply.reason !== "no-consent") fail(reply.reason, "Couldn't start Live — try again.");
    },
    resumeLive: () => void api.liveResume().catch(() => {}),
    follow(): () => void {
      const ends = [
        live.follow(),
        api.onLiveState(followLive),
        api.onPauseReading(() => {
          if (replies.store.get().replies.playing) replies.dispatch({ type: "toggle" });
        }),
        chat.subscribe(() => followShown(chat.get())),
        api.onEvent(({ sessionId, event }) => {
          const { settings, foregroundSession } = chat.get();
          if (event.type !== "assistant_done" || sessionId !== foregroundSession || !context.voiceTurn)
            return;
          context.voiceTurn = false;
          if (settings?.voiceReplies !== false && event.text.trim() && !isLiveActive(store.get()))
            void replies.speak(event.text, sessionId);
        }),
        replies.dispose,
        () => forgetError(),
      ];
      void api
        .liveState()
        .then(followLive)
        .catch(() => {});
      return () => {
        for (const end of ends) end();
      };
    },
  };
}

export function isLiveActive({ liveMode }: VoiceState): boolean {
  return liveMode?.state?.active === true;
}

/** Answers are only read to a user who sees them. */
function servedSession({ view, shownSession }: ShownChat): string | null {
  return view === "session" ? shownSession : null;
}
