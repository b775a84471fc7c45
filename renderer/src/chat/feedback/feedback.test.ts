// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { FeedbackFormPrefill } from "../../../../common/feedback.ts";
import { type Answers, fakeMain } from "../../../../testing/fakeMain.ts";
import { createFeedback } from "./feedbackForm.ts";
import { createRating } from "./rating.ts";

const mebibyte = 1_048_576;
/**
 * The window picture and the session activity start ticked because they are present, the app name
 * and the screenshot start unticked. One of the eight attachment places is thus taken before any
 * file is added.
 */
const prefill: FeedbackFormPrefill = {
  appVersion: "1.2.3",
  platform: "linux",
  arch: "x64",
  frontApp: "Mail",
  windowTitle: "Inbox",
  screenshot: "data:image/png;base64,AAAA",
  hasCapture: true,
  mivoShot: "data:image/png;base64,BBBB",
  session: { id: "s", trail: ["you: hi"] },
  description: "",
};

/**
 * The fake main process holds this very object, so a test can change an answer midway by assigning
 * to it.
 */
let answers: Answers;
let main: ReturnType<typeof fakeMain>;
let feedback: ReturnType<typeof createFeedback>;
/**
 * Reads the store on each call, since every change puts a new form object there and a kept one
 * would go stale.
 */
const form = () => feedback.store.get().form;

beforeEach(() => {
  answers = { keepFeedbackFile: () => true };
  main = fakeMain(answers);
  feedback = createFeedback(main.api);
  // Must come before the prefill is sent, as following is what makes the message open the form.
  feedback.follow();
  main.send("onShowFeedback", prefill);
});
afterEach(() => vi.useRealTimers());

/**
 * A size other than 3 is only claimed: the content stays "abc". That allows a 25 MiB file without
 * the memory, and also a file that yields fewer bytes than it promises, 3 instead of 9, which take
 * refuses.
 */
function file(name: string, type: string, size = 3): File {
  const made = new File(["abc"], name, { type });
  if (size !== 3) Object.defineProperty(made, "size", { value: size });
  return made;
}

test.each([
  ["a page", file("a.html", "text/html"), "a.html (text/html is not accepted)"],
  ["one of no kind", file("a", ""), "a (unknown type is not accepted)"],
  ["an empty one", file("a.txt", "text/plain", 0), "a.txt (That file is too large.)"],
  ["a large document", file("a.pdf", "application/pdf", 25 * mebibyte), "a.pdf (That file is too large.)"],
  [
    "a large picture",
    file("a.png", "image/png", 13 * mebibyte),
    "a.png (That image is empty or too large. Images must be 12 MiB or smaller.)",
  ],
  ["one that ends early", file("a.txt", "text/plain", 9), "a.txt (could not be read)"],
])("%s isn't attached, and the user is told why", async (_, given, refusal) => {
  // The good file comes second, to show that a refusal doesn't stop the rest of the batch.
  await feedback.attach([given, file("log.txt", "text/plain; charset=utf-8")]);
  expect(form()?.files).toMatchObject([{ name: "log.txt", contentType: "text/plain", preview: "" }]);
  expect(form()?.fileError).toBe(`Not attached: ${refusal}.`);
});

test("pictures of the screen take places among the eight", async () => {
  const logs = Array.from({ length: 8 }, (_, index) => file(`${index}.txt`, "text/plain"));
  await feedback.attach(logs);
  // Eight places less the ticked window picture leave seven, so 0.txt to 6.txt get in and 7.txt is
  // refused.
  expect(form()?.files).toHaveLength(7);
  expect(form()?.fileError).toBe("Not attached: 7.txt (limit is 8 attachments).");
  feedback.tick("screenshot", true);
  expect(form()?.ticked.screenshot).toBe(false);
  expect(form()?.fileError).toBe("Not attached: screen-capture.png (limit is 8 attachments).");
  // Gives up the window picture's place, which the screenshot then takes; the files stay at seven.
  feedback.tick("mivoShot", false);
  feedback.tick("screenshot", true);
  expect(form()).toMatchObject({ fileError: "", ticked: { screenshot: true } });
});

test("only what is ticked is sent, and what was written survives a failure and a second opening", async () => {
  feedback.change({ description: " It broke " });
  feedback.tick("device", false);
  feedback.tick("trail", false);
  answers.submitFeedback = () => ({ ok: false, message: "Couldn't send." });
  await feedback.send();
  expect(form()).toMatchObject({ isSending: false, sendError: "Couldn't send.", description: " It broke " });
  // The form is still open, so only the description is taken from this prefill: it is added after
  // a blank line, and the earlier ticks stay.
  main.send("onShowFeedback", { ...prefill, description: "and the composer, too" });
  expect(form()?.description).toBe("It broke\n\nand the composer, too");
  answers.submitFeedback = () => ({ ok: true, message: "Thanks" });
  await feedback.send();
  // The first of the two reports, sent before the text was added to. Its words are trimmed, the
  // unset category became "other", and the unticked device and trail are absent.
  expect(main.called("submitFeedback")[0]).toEqual([
    { category: "other", description: "It broke", diagnostics: { mivoShot: prefill.mivoShot } },
  ]);
  expect(feedback.store.get()).toEqual({ form: null, feedbackToast: "Thanks" });
  // Called once without an id, by the close that follows the successful report; the failed one
  // dropped nothing.
  expect(main.called("dropFeedbackFiles")).toEqual([[]]);
});

test("a file that is still being read is waited for, and nothing goes without one that can't be read", async () => {
  feedback.change({ description: "See the log" });
  answers.submitFeedback = () => ({ ok: true, message: "Thanks" });
  // Not awaited, so that send finds the reading under way and has to wait for it.
  void feedback.attach([file("log.txt", "text/plain", 9)]);
  await feedback.send();
  expect(main.called("submitFeedback")).toEqual([]);
  expect(form()).toMatchObject({ isSending: false, fileError: expect.stringContaining("log.txt") });
  // Reading a good file clears the earlier refusal, which would otherwise hold the report back
  // again.
  void feedback.attach([file("log.txt", "text/plain")]);
  await feedback.send();
  expect(main.called("submitFeedback")).toMatchObject([[{ uploads: [{ name: "log.txt" }] }]]);
});

test("what came of a form that was closed leaves the next one alone", async () => {
  const answered: ((result: object) => void)[] = [];
  answers.submitFeedback = () => new Promise((resolve) => answered.push(resolve));
  feedback.change({ description: "first" });
  const first = feedback.send();
  feedback.close();
  // The copy matters: forms are told apart by the identity of their context object, not by its
  // content.
  main.send("onShowFeedback", { ...prefill });
  feedback.change({ description: "second" });
  const second = feedback.send();
  // Answers the first report while the second form is open; it may set the toast but must not
  // close or change that form.
  answered[0]?.({ ok: true, message: "Thanks" });
  await first;
  answered[1]?.({ ok: false, message: "Couldn't send." });
  await second;
  expect(feedback.store.get().feedbackToast).toBe("Thanks");
  expect(form()).toMatchObject({ description: "second", sendError: "Couldn't send." });
});

test("thumbs go once they were taken, but not from beside a note that is being written", async () => {
  vi.useFakeTimers();
  const sent: unknown[][] = [];
  let ok = true;
  const { store, ...rating } = createRating(async (...given) => {
    sent.push(given);
    return { ok };
  });
  await rating.rate("up");
  await vi.advanceTimersByTimeAsync(900);
  // Begins the note 900 ms after the rating, while the thumbs are still shown; the long wait that
  // follows proves that writing keeps them.
  rating.writeNote(" good ");
  await vi.advanceTimersByTimeAsync(5000);
  expect(store.get().thumbs).toBe("shown");
  ok = false;
  await rating.sendNote();
  expect(store.get()).toMatchObject({ noteSent: false, error: "Could not send feedback. Try again." });
  ok = true;
  await rating.sendNote();
  // The first entry is the thumb alone. The failed and the repeated note both carry the rating and
  // the trimmed text.
  expect(sent.slice(1)).toEqual(Array(2).fill(["up", "good"]));
  await vi.advanceTimersByTimeAsync(1100);
  expect(store.get().all).toBe("fading");
  await vi.advanceTimersByTimeAsync(50);
  expect(store.get().all).toBe("gone");
});
