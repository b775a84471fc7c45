/** The voice of the chat window: answers to what was dictated are read aloud, and spoken conversations are held. */
import type { PageApi } from "../../../../common/pages/channels/pageChannels.ts";
import type { LiveStateMessage } from "../../../../common/voice/voiceRecords.ts";
import type { SettingsState } from "../../../shared/slices/settings.ts";
import { createStore, type Store } from "../../../shared/state/store.ts";
import { createDictation, dictationErrorText } from "../../../shared/voice/dictation.ts";
import { createLiveSpeech } from "./liveSpeech.ts";
import { createReplyPlayer } from "./replyPlayer.ts";

const errorMs = 6000;

export interface VoiceState {
  /** Null until it was asked for. */
  live: LiveStateMessage | null;
  /** What is being said to the running conversation. */
  transcript: string;
  error: string;
}

/** What the window's voice goes by. */
export interface VoiceContext {
  api: PageApi;
  store: Pick<Store<ShownChat>, "get" | "subscribe">;
  schedule(action: () => void, ms: number): () => void;
  /** The current chat answers what was dictated. */
  isVoiceTurn: boolean;
}

interface ShownChat extends SettingsState {
  view: string;
  shownSession: string | null;
  foregroundSession: string | null;
}

export type Voice = ReturnType<typeof createVoice>;

export function createVoice(context: VoiceContext) {
  const { api, store: chat, schedule } = context;
  const store = createStore<VoiceState>({ live: null, transcript: "", error: "" });
  const speech = createLiveSpeech(api);
  const replies = createReplyPlayer(api);
  const microphone = createDictation(api, {
    idleStop: false,
    live: true,
    onText: (transcript) => store.set({ transcript }),
    // The main process runs what was said.
    onUtterance: () => store.set({ transcript: "" }),
    onError: (reason) => fail(reason, "Live dictation dropped — toggle Live to reconnect."),
  });
  let forgetError = () => {};

  function fail(reason: string, fallback: string): void {
    store.set({ error: dictationErrorText(reason, fallback) });
    forgetError();
    forgetError = schedule(() => store.set({ error: "" }), errorMs);
  }

  function followLive(live: LiveStateMessage): void {
    store.set({ live });
    if (live.state?.active && live.state.listening) {
      store.set({ error: "" });
      microphone.start();
    } else {
      microphone.stop();
      store.set({ transcript: "" });
    }
  }

  function followShown(state: ShownChat): void {
    replies.dispatch({ type: "session", sessionId: servedSession(state) });
    if (state.settings) {
      const { voiceSpeakRate: rate, voiceSpeakVoice: voice } = state.settings;
      replies.followDefaults({ rate, voice });
    }
  }

  return {
    store,
    replies,
    microphone,
    speech,
    async toggleLive(): Promise<void> {
      if (store.get().live?.state?.active) {
        microphone.stop();
        await api.liveEnd().catch(() => {});
        return;
      }
      const reply = await api.liveStart().catch(() => ({ ok: false as const, reason: "error" }));
      if (reply.ok) microphone.start();
      else if (reply.reason !== "no-consent") fail(reply.reason, "Couldn't start Live — try again.");
    },
    resumeLive: () => void api.liveResume().catch(() => {}),
    follow(): () => void {
      const ends = [
        speech.follow(),
        api.onLiveState(followLive),
        chat.subscribe(() => followShown(chat.get())),
        api.onEvent(({ sessionId, event }) => {
          const { settings, foregroundSession } = chat.get();
          if (event.type !== "assistant_done" || sessionId !== foregroundSession || !context.isVoiceTurn)
            return;
          context.isVoiceTurn = false;
          if (settings?.voiceReplies !== false && event.text.trim())
            void replies.speak(event.text, sessionId);
        }),
        microphone.dispose,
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

/** Answers are only read to who sees them. */
function servedSession({ view, shownSession }: ShownChat): string | null {
  return view === "session" ? shownSession : null;
}
