// @vitest-environment happy-dom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import { fakeMain } from "../../../testing/fakeMain.ts";
import { OverlayPrompt } from "./OverlayPrompt.tsx";

// Stands in for the microphone so that dictation can start without a device. It delivers no sound;
// the words come as onDictation events instead.
vi.mock("../../shared/voice/microphone.ts", () => ({
  openMicrophone: async () => ({ sampleRate: 16_000, listen() {}, close() {} }),
}));

test("a sentence runs once it is said, but not when the user has changed its words", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const main = fakeMain({
    bootstrapOverlay: () => ({}),
    dictationPrepare: () => ({ ok: true }),
    // With autoSend, a finished utterance is submitted without Enter, provided that its words
    // could be written into the prompt.
    dictationStart: () => ({ ok: true, session: 1, autoSend: true }),
  });
  vi.stubGlobal("mivo", main.api);
  const page = createRoot(document.body);
  await act(async () => page.render(<OverlayPrompt />));
  await act(async () => document.querySelector("button")?.click());
  await vi.waitFor(() => expect(main.called("dictationStart")).toHaveLength(1));
  const prompt = document.querySelector("input") as HTMLInputElement;
  const hear = (text: string, isFinal: boolean) =>
    act(async () =>
      main.send("onDictation", { type: "transcript", session: 1, text, isFinal, speechFinal: isFinal }),
    );

  await hear("Remove the files", false);
  // Stands for the user's edit between the interim and the final transcript: the prompt no longer
  // holds the words last written, so the final ones neither replace it nor run.
  prompt.value = "Move the files";
  await hear("Remove the files in the bin", true);
  expect([prompt.value, main.called("submit")]).toEqual(["Move the files", []]);
  // The final transcript ended that utterance, so the next one starts afresh in the emptied
  // prompt.
  prompt.value = "";
  await hear("What is this?", true);
  expect(main.called("submit")).toEqual([["What is this?", { voice: true }]]);
  await act(async () => page.unmount());
});
