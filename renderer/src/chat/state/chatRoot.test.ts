/*
 * Drives a whole chat root by the methods that the user interface calls, while a fake main process
 * answers its requests, sends it events and records its calls. The tests look at the store, at the
 * drafts of single chats and at the recorded requests. The root is built and started anew before
 * each test, and a test changes what the main process answers by writing to the shared answers,
 * before or after the root exists. Where work goes on without a promise to await, settled() lets
 * it finish first.
 */
import { beforeEach, describe, expect, it, test, vi } from "vitest";
import type { ApprovalRequest } from "../../../../common/pages/pageRecords.ts";
import type { StoredEvent } from "../../../../common/sessions/sessionEvent.ts";
import type { SessionListRow } from "../../../../common/sessions/sessionRecords.ts";
import type { SettingsSnapshot } from "../../../../common/settings/settingsSnapshot.ts";
import { type Answers, fakeMain } from "../../../../testing/fakeMain.ts";
import { type ChatRoot, createChatRoot } from "./chatRoot.ts";
import { approvalsElsewhere, draftOf, draftPlace, newChat, pickedFolder } from "./chatState.ts";

/**
 * A timer fires after the promise callbacks that are already waiting, so answers of the fake have
 * been dealt with by then.
 */
const settled = () => new Promise((done) => setTimeout(done, 0));
const prompt = (text: string): StoredEvent => ({ type: "user_prompt", text });
/**
 * The same row with the two trace fields, as a stored log may hold it although the live event came
 * without them.
 */
const sealed = (row: StoredEvent): StoredEvent => ({ ...row, traceSeq: 1, traceSeal: "5ea1" });
const image = { id: "i", name: "cat.png", dataUrl: "data:image/png;base64,AAAA" };

/**
 * The logs that loadSession finds by session id. An id without an entry gives an empty log, not a
 * failure.
 */
let stored: Record<string, StoredEvent[]>;
/**
 * The object itself is handed to the fake, so tests can replace an answer in the middle of a run.
 */
let answers: Answers;
let main: ReturnType<typeof fakeMain>;
let root: ChatRoot;

beforeEach(async () => {
  stored = {};
  answers = {
    pendingApprovals: () => ({ sessionId: null, busy: false, approvals: [] }),
    loadSession: (id: string) => ({ id, live: false, events: stored[id] ?? [], hookProvenance: null }),
    startChat: () => ({ ok: true }),
    followUp: () => true,
    followUpSession: () => true,
  };
  main = fakeMain(answers);
  // This schedule never runs what it is given, so nothing happens by timer, and tests that need
  // stored drafts call saveDrafts themselves.
  root = createChatRoot({ api: main.api, schedule: () => () => {} });
  root.start();
  await settled();
});

const write = (text: string) => root.changeDraft({ text });
const state = () => root.store.get();
/**
 * Without a place it is the draft of the composer that is shown; with one, that of a chat the user
 * may not be looking at.
 */
const draft = (place?: string) => draftOf(state(), place);

describe("a message", () => {
  it("starts a chat, follows it up, and resumes another one", async () => {
    // The spaces around it must be gone from the request.
    write("  first ");
    expect(await root.submitPrompt()).toBe(true);
    expect(main.called("startChat")[0]?.[0]).toBe("first");
    expect(draft().text).toBe("");

    // The event gives the chat its id. Until it comes the window knows just that a message was
    // sent.
    main.event({ sessionId: "a", event: prompt("first"), foreground: true });
    expect(state()).toMatchObject({ shownSession: "a", view: "session", foregroundSession: "a" });
    write("second");
    await root.submitPrompt();
    // The current chat is followed up directly, with its id last. The chat opened next is not the
    // current one, so its message goes through followUpSession, with the id first.
    expect(main.called("followUp")).toEqual([["second", "a", []]]);

    stored.b = [prompt("old")];
    await root.showSession("b");
    write("third");
    await root.submitPrompt();
    expect(main.called("followUpSession")).toEqual([["b", "third", []]]);
  });

  it("to an earlier chat isn't even taken out of the composer while another one works", async () => {
    main.event({ sessionId: "a", event: prompt("first"), foreground: true });
    main.busy("a", "running");
    await root.showSession("b");
    // The space at the end shows that the text wasn't touched: a message that was taken out and
    // put back would have lost it.
    write("third ");
    expect(await root.submitPrompt()).toBe(false);
    expect(draft()).toMatchObject({ text: "third ", error: expect.stringContaining("Mivo is busy") });
    expect(main.called("followUpSession")).toEqual([]);
  });

  it("from home begins a chat, and what is chosen there is for that one", async () => {
    answers.setSessionApproval = (_: string, mode: string) => ({ ok: true, view: { mode, folder: null } });
    main.event({ sessionId: "a", event: prompt("first"), foreground: true });
    const told = { type: "working_directory", source: "chosen", path: "/a" };
    // The chat's folder is learned from an event, not from a choice in this window.
    main.event({ sessionId: "a", event: told, foreground: true });
    expect(pickedFolder(state())?.path).toBe("/a");
    root.goHome();
    expect(pickedFolder(state())).toBeNull();
    await root.chooseSessionApproval("plan");
    // The chat has no id yet, so its approval is set under an empty one.
    expect(main.called("setSessionApproval")).toEqual([["", "plan"]]);
    write("tidy up");
    await root.runInBackground();
    // The folder "/a" belongs to the first chat and must not turn up here.
    expect(main.called("startBackground")).toEqual([["tidy up", undefined, [], null]]);
  });

  it("comes back into the composer when it is refused", async () => {
    // The refusal comes as an answer, not as a rejection, and its words are shown as they are.
    answers.startChat = () => ({ ok: false, error: "You can attach up to 4 images per message." });
    write("with pictures");
    expect(await root.submitPrompt()).toBe(false);
    expect(draft()).toMatchObject({
      text: "with pictures",
      error: "You can attach up to 4 images per message.",
    });
  });

  it("that waited goes to its chat while the user is in another one, and comes back there when refused", async () => {
    main.event({ sessionId: "a", event: prompt("go"), foreground: true });
    // From here on messages to this chat wait in its queue instead of being sent.
    main.busy("a", "running");
    for (const text of ["one", "two"]) {
      root.changeDraft({ text, images: [image] });
      await root.submitPrompt();
    }
    await root.showSession("b");
    // The queue and the pictures belong to the first chat, so the composer of this one is empty.
    expect(draft()).toMatchObject({ queue: [], text: "", images: [] });
    // The event arrives while the request is still under way, as it would when the main process
    // begins at once.
    answers.followUpSession = () => {
      main.event({ sessionId: "a", event: prompt("one"), foreground: true });
      return true;
    };
    main.busy("a", "idle");
    await settled();
    // One message goes out per turn that ends, with its picture; "two" is still waiting.
    expect(main.called("followUpSession")).toEqual([["a", "one", [image]]]);
    expect(state().shownSession).toBe("b");
    // The next one is refused, and has to return to the chat that it was written for.
    answers.followUpSession = () => false;
    main.busy("a", "idle");
    await settled();
    expect(draft("a")).toMatchObject({ queue: [], text: "two", images: [image] });
    expect(draft("a").error).toContain("could not send");
    // The chat on screen gets neither the text nor the error, and the message isn't turned into a
    // new chat.
    expect([main.called("startChat"), draft().error]).toEqual([[], ""]);
  });

  it("waits for the running turn, and comes back when that is stopped or it is taken back", async () => {
    main.event({ sessionId: "a", event: prompt("go"), foreground: true });
    main.busy("a", "running");
    for (const text of ["one", "two", "three", "four"]) {
      write(text);
      expect(await root.submitPrompt()).toBe(true);
    }
    // The chat is at work, so all four wait and nothing has been sent.
    expect(main.called("followUp")).toEqual([]);
    main.busy("a", "idle");
    await settled();
    expect(main.called("followUpSession")).toEqual([["a", "one", []]]);
    write("typing");
    // "one" has gone out, so the queue is two, three, four and index 1 is "three". It is put below
    // what is being typed, and the order of the others stays.
    root.takeBack("a", draft().queue[1]);
    expect(draft()).toMatchObject({ queue: [{ text: "two" }, { text: "four" }], text: "typing\n\nthree" });
    main.busy("a", "running");
    await root.showSession("b");
    // Stopping empties the queue into the composer, ahead of the text there: "two" and "four",
    // then "typing" and "three". It happens to the chat that was stopped, although another one is
    // shown.
    main.busy("a", "stopping");
    expect(draft("a")).toMatchObject({ queue: [], text: "two\n\nfour\n\ntyping\n\nthree" });
  });

  it("into which too many images came back says so, and waits for the user", async () => {
    main.event({ sessionId: "a", event: prompt("go"), foreground: true });
    main.busy("a", "running");
    for (const text of ["one", "two"]) {
      // Three pictures in each message are allowed, but the six that come back together exceed the
      // limit of four.
      root.changeDraft({ text, images: [image, image, image] });
      await root.submitPrompt();
    }
    main.busy("a", "stopping");
    // Refused until the user removes some; the texts are joined and the queue is empty already.
    expect(await root.submitPrompt()).toBe(false);
    expect(draft()).toMatchObject({
      text: "one\n\ntwo",
      imageError: "You can attach up to 4 images per message.",
      queue: [],
    });
  });
});

describe("events", () => {
  it("of the current chat bring it up, those of others only fill what is shown", async () => {
    root.store.set({ runningJobs: new Set(["task"]) });
    // Without the foreground mark an event doesn't open its chat.
    main.event({ sessionId: "task", event: prompt("quiet") });
    // Marked as foreground, but of a kind that doesn't count as activity of the chat.
    main.event({ sessionId: "task", event: { type: "file_rewind" }, foreground: true });
    expect(state().shownSession).toBeNull();
    main.event({ sessionId: "a", event: prompt("loud"), foreground: true });
    expect(state().events).toEqual([prompt("loud")]);
  });

  it("aren't lost while another chat is looked at, also when nothing is stored", async () => {
    stored.b = [prompt("old")];
    main.event({ sessionId: "a", event: prompt("1"), foreground: true });
    await root.showSession("b");
    // The user has gone to another chat, and an event that isn't a prompt doesn't fetch them back.
    main.event({ sessionId: "a", event: { type: "model_retry" }, foreground: true });
    expect(state().events).toEqual([prompt("old")]);
    // A new prompt of the current chat brings it back; its stored log is empty.
    main.event({ sessionId: "a", event: prompt("2"), foreground: true });
    // The retry was never shown when it came, so it can be here only because the rows were
    // gathered in the background.
    const rows = [prompt("1"), { type: "model_retry" }, prompt("2")];
    expect(state()).toMatchObject({ shownSession: "a", events: rows });
    // The stored log is empty, and opening the chat must not replace the gathered rows with
    // nothing.
    await root.showSession("a");
    expect(state().events).toEqual(rows);
  });

  it("of a resumed chat bring it up whole", async () => {
    stored.a = [prompt("long ago")];
    await root.showSession("a");
    // Leaves the chat, so that the prompt below has to bring it back.
    await root.startNewChat();
    stored.a = [prompt("long ago"), prompt("again")];
    // The window sees this prompt but not the beginning, so the log has to be loaded. It holds the
    // same prompt, which must appear once.
    main.event({ sessionId: "a", event: prompt("again"), foreground: true });
    await settled();
    expect(state()).toMatchObject({ shownSession: "a", events: stored.a });
  });

  it("of a chat that was archived while it worked don't bring it back", async () => {
    answers.archiveSession = () => [];
    main.event({ sessionId: "a", event: prompt("go"), foreground: true });
    await root.archive({ id: "a" } as SessionListRow);
    // The chat was at work when it was archived, so a late event of it still comes marked as
    // foreground.
    main.event({ sessionId: "a", event: { type: "ledger" }, foreground: true });
    expect(state()).toMatchObject({ shownSession: null, events: [] });
    expect(state().emptyText).toContain("Chat archived.");
  });

  it("that come while their session opens are neither lost nor doubled", async () => {
    // Takes the resolver, so that events can be sent before the log arrives.
    let answer = (_: unknown) => {};
    answers.loadSession = () =>
      new Promise((resolve) => {
        answer = resolve;
      });
    const opened = root.showSession("task");
    // Comes live and is also in the log below, there with its trace fields. The two must be
    // recognized as one row, and the stored one is kept.
    main.event({ sessionId: "task", event: prompt("told"), foreground: false });
    // Too late for the log, so it has to be put after the stored rows.
    main.event({ sessionId: "task", event: prompt("late"), foreground: false });
    answer({
      id: "task",
      live: false,
      events: [prompt("old"), sealed(prompt("told"))],
      hookProvenance: null,
    });
    await opened;
    expect(state().events).toEqual([prompt("old"), sealed(prompt("told")), prompt("late")]);
  });

  it("of a long chat are read from the end, and earlier ones when they are asked for", async () => {
    const begun: StoredEvent = { type: "session_started" };
    // The pages by the position they are asked for. "end" gives the newest row and points to 20,
    // 20 points to 10, and 10 holds the beginning and points nowhere.
    const parts: Record<string | number, [StoredEvent[], earlier?: number]> = {
      end: [[prompt("3")], 20],
      20: [[prompt("2")], 10],
      10: [[begun, prompt("1")]],
    };
    answers.loadSession = (id: string, upTo: string | number) => {
      const [events = [], earlier] = parts[upTo] ?? [];
      return { id, live: false, events, earlier, hookProvenance: null };
    };
    await root.showSession("long");
    // Comes while a part of the log has been read, and must stay behind the rows that are put in
    // front later.
    main.event({ sessionId: "long", event: prompt("4"), foreground: true });
    expect(state().events).toEqual([prompt("3"), prompt("4")]);
    // Two calls for two pages: the first follows 20, the second 10.
    await root.readEarlier();
    await root.readEarlier();
    const all = [begun, ...["1", "2", "3", "4"].map(prompt)];
    expect(state()).toMatchObject({ events: all, earlier: null });
    // The current chat is known from then on.
    await root.startNewChat();
    // The page at the end alone would give "3"; the rest comes from what was gathered before.
    await root.showSession("long");
    expect(state()).toMatchObject({ events: all, earlier: null });
  });

  it("of a long chat keep their order when it is opened anew while earlier ones are read", async () => {
    const rest = { events: [prompt("3")], earlier: 20 };
    const before = { events: [prompt("1"), prompt("2")], earlier: 10 };
    answers.loadSession = (_: string, upTo: string | number) => (upTo === "end" ? rest : before);
    await root.showSession("long");
    // Resolves the second opening by hand, after an earlier page has been read in between.
    let answer = () => {};
    const late = new Promise((resolve) => {
      answer = () => resolve(rest);
    });
    answers.loadSession = (_: string, upTo: string | number) => (upTo === "end" ? late : before);
    // Not awaited: the chat is being opened anew while the request for earlier rows begins and
    // ends.
    const opened = root.showSession("long");
    await root.readEarlier();
    answer();
    await opened;
    // The rows read in between are not mixed in, and the position is that of the new opening, so
    // they can be asked for again.
    expect(state()).toMatchObject({ events: [prompt("3")], earlier: { end: 20 } });
  });

  it("for a session that was left meanwhile are void", async () => {
    let answer = (_: unknown) => {};
    answers.loadSession = (id: string) =>
      id === "slow"
        ? new Promise((resolve) => {
            answer = resolve;
          })
        : { id, live: false, events: [prompt("fast")], hookProvenance: null };
    // Asked for first but answered last, after the user has gone on to the other chat.
    const slow = root.showSession("slow");
    await root.showSession("fast");
    answer({ id: "slow", live: false, events: [prompt("slow")], hookProvenance: null });
    await slow;
    expect(state()).toMatchObject({ shownSession: "fast", events: [prompt("fast")] });
  });
});

describe("what the user writes", () => {
  it("stays with its chat wherever they go, and new chat and home share theirs", async () => {
    write("for a new chat");
    await root.showSession("b");
    expect(draft().text).toBe("");
    root.changeDraft({ text: "for b", images: [image] });
    root.goHome();
    // Home gets back the text of the new chat, without the picture that was added in "b".
    expect(draft()).toMatchObject({ text: "for a new chat", images: [] });
    await root.startNewChat();
    expect(draft().text).toBe("for a new chat");
    await root.showSession("b");
    expect(draft()).toMatchObject({ text: "for b", images: [image] });
  });

  it("isn't interrupted by another chat that asks or begins", async () => {
    // Read through a function, so the test can take the focus away later without building another
    // root.
    let isComposerFocused = true;
    root = createChatRoot({
      api: main.api,
      schedule: () => () => {},
      isComposerFocused: () => isComposerFocused,
    });
    root.start();
    await root.showSession("b");
    write("half a sen");
    main.approval({ id: "ap", sessionId: "task" });
    main.tell("onUnaskedChat", undefined);
    // Both beginnings are sent, the start of the session and its first prompt, and neither may
    // take the user away from a half-written text.
    for (const event of [{ type: "session_started" }, prompt("from a program")]) {
      main.event({ sessionId: "a", event, foreground: true });
    }
    main.event({ sessionId: "device", event: prompt("from afar") });
    await settled();
    // The current chat has changed and the approval is known, though the chat on screen is the
    // same.
    expect(state()).toMatchObject({ shownSession: "b", foregroundSession: "a", approvals: [{ id: "ap" }] });
    // Counted as elsewhere because its session isn't the one shown.
    expect(approvalsElsewhere(state())).toHaveLength(1);
    isComposerFocused = false;
    // With the composer out of focus the same kind of request does open its chat.
    main.approval({ id: "ap2", sessionId: "task" });
    await settled();
    expect(state().shownSession).toBe("task");
    // The half sentence stayed with its chat, and nothing is elsewhere any more, as both requests
    // belong to the chat now shown.
    expect([draft().text, draft("b").text, approvalsElsewhere(state())]).toEqual(["", "half a sen", []]);
  });

  it("comes along from the small window, to the chat that it is for", async () => {
    await root.showSession("b");
    main.send("onComposerLine", { text: "and then", sessionId: "a" });
    // Checked without waiting: the chat and its draft have to change as soon as the line comes.
    expect([state().shownSession, draft().text]).toEqual(["a", "and then"]);
    // Without a session the line goes to the draft for a new chat.
    main.send("onComposerLine", { text: "something new", sessionId: null });
    expect([draftPlace(state()), draft().text]).toEqual([newChat, "something new"]);
  });

  it.each([
    ["", { type: "session_started" }],
    [", also when it isn't kept", prompt("first")],
  ])("goes on in the chat that they have just begun%s", async (_, event) => {
    write("first");
    await root.submitPrompt();
    // Written after sending but before the chat has an id, so it lies in the place for new chats
    // and has to move once the event names the chat.
    write("and then");
    main.event({ sessionId: "new", event, foreground: true });
    expect(state().shownSession).toBe("new");
    expect([draft().text, draft(newChat).text]).toEqual(["and then", ""]);
  });

  it("for a new chat waits with its folder while a suggestion is taken", async () => {
    answers.setWorkingDirectory = (path: string) => ({ source: "chosen", path });
    write("half a thought");
    await root.chooseWorkingDirectory("/shop");
    // The suggestion begins a chat with its own text and must not take the half thought along.
    await root.startTask("Water the plants");
    main.event({ sessionId: "new", event: { type: "session_started" }, foreground: true });
    expect([draft().text, draft(newChat).text]).toEqual(["", "half a thought"]);
    // The chat that has begun took the choice along.
    const choice = ["/shop", { forNextChat: true, sessionId: null }];
    // The same choice twice: once by the user, and once again for the next chat, whose draft still
    // counts on the folder.
    expect(main.called("setWorkingDirectory")).toEqual([choice, choice]);
  });
});

describe("texts", () => {
  const settings = (days: number) => ({ sessionRetentionDays: days }) as SettingsSnapshot;
  // Stands for the browser's storage, and hides the logs of the same name outside this block.
  const stored = new Map<string, string>();
  beforeEach(() => stored.clear());
  const storage = {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
  };
  // Builds a new root over the same storage, as when the window is opened again. The flag tells
  // whether chat "a" is at work by then.
  const open = async (isBusy = false) => {
    answers.pendingApprovals = () => ({ sessionId: "a", busy: isBusy, approvals: [] });
    root = createChatRoot({ api: main.api, schedule: () => () => {}, storage });
    root.start();
    await settled();
  };

  it("outlive the window: what waits goes on waiting as long as its chat works", async () => {
    answers.getSettings = () => settings(30);
    answers.setWorkingDirectory = (path: string) => ({ source: "chosen", path });
    await open();
    await root.chooseWorkingDirectory("/shop");
    write("for a new chat");
    // The queue is written straight into the draft, so no running turn is needed to fill it.
    root.changeDraft({ text: "typed", queue: [{ text: "waits", images: [] }] }, "a");
    root.changeDraft({ queue: [{ text: "with a picture", images: [image] }] }, "b");
    root.saveDrafts();
    await open(true);
    // The main process is told again of the folder that was stored with the draft.
    expect(main.called("setWorkingDirectory").at(-1)).toEqual([
      "/shop",
      { forNextChat: true, sessionId: null },
    ]);
    expect(draft("a")).toMatchObject({ text: "typed", queue: [{ text: "waits" }] });
    // "b" isn't at work after the restart, so nothing would send its message, and the text is back
    // in the composer.
    expect([draft(newChat).text, draft("b").text]).toEqual(["for a new chat", "with a picture"]);
    // This time "a" is idle too: its queued message returns ahead of the typed text.
    await open();
    expect(draft("a")).toMatchObject({ text: "waits\n\ntyped", queue: [] });
  });

  it("of a trigger go when the user begins anew, also after the page was loaded again", async () => {
    const prefill = { text: "File ", prefillKey: "td_1", inputRange: { start: 5, end: 5 } };
    answers.getSettings = () => settings(30);
    await open();
    main.send("onComposerPrefill", prefill);
    root.saveDrafts();
    // After loading again the page asks for the trigger's draft and gets the same one, besides the
    // copy that was stored.
    answers.triggerDraftBootstrap = () => prefill;
    await open();
    await root.startNewChat();
    // Neither copy may be left over as if the user had written it.
    expect(draft().text).toBe("");
  });

  it("aren't stored while chats aren't kept, and go with a chat that is deleted", async () => {
    answers.getSettings = () => settings(30);
    // Both chats are missing from the list below; isGone is what tells the deleted one from the
    // archived one.
    answers.loadSession = (id: string) => ({ events: [{ type: "error" }], isGone: id === "deleted" });
    await open();
    for (const id of ["archived", "deleted", "b"]) root.changeDraft({ text: id }, id);
    main.tell("onSessionsChanged", { sessions: [{ id: "b" }] });
    await settled();
    expect([...state().drafts.keys()]).toEqual(["archived", "b"]);
    // For which there is no room.
    root.changeDraft({ text: "x".repeat(3_000_000) }, "b");
    root.saveDrafts();
    expect(stored.get("mivo:composer-draft")).toContain("archived");
    // Retention of 0 days means that chats aren't kept, so the drafts stored earlier have to go as
    // well.
    main.tell("onSettingsChanged", settings(0));
    root.saveDrafts();
    expect(stored.get("mivo:composer-draft")).toBe("");
  });
});

describe("a notice", () => {
  // Leaves a refused message in the composer of "b" together with its notice, the common start of
  // the cases below.
  const refused = async () => {
    answers.followUpSession = () => false;
    await root.showSession("b");
    write("please");
    await root.submitPrompt();
    expect(draft().error).toContain("Mivo is busy with another task");
  };

  it.each([
    ["the other task has ended", () => main.busy("a", "idle")],
    ["its message is given up", () => write("")],
    ["another chat is shown", () => root.goHome()],
    ["a folder is chosen", () => root.chooseWorkingDirectory("/a")],
    ["the program shows another chat", () => main.approval({ id: "ap", sessionId: "a" })],
  ])("goes when %s", async (_, happens) => {
    await refused();
    happens();
    await settled();
    expect(draft()).toMatchObject({ error: "", imageError: "" });
  });
});

describe("a notice behind the bell", () => {
  // The newest comes first, so "2031" is the time up to which the list has been seen.
  const feed = (unreadCount: number) => ({ notifications: [{ ts: "2031" }, { ts: "2030" }], unreadCount });

  it("is seen once the list is opened, and leads to what it tells of", async () => {
    answers.markNotificationsSeen = () => feed(0);
    main.tell("onNotifications", feed(2));
    // Opened, closed and opened again: by the second opening nothing is unread, so the main
    // process is told once.
    for (const open of [true, false, true]) {
      root.toggleNotifications(open);
      await settled();
    }
    expect(main.called("markNotificationsSeen")).toEqual([["2031"]]);
    // The part before the colon says where the link leads, the part after it what to open there.
    root.openNotificationLink("session:b");
    expect(state()).toMatchObject({ showNotifications: false, shownSession: "b" });
    root.openNotificationLink("hook:h1");
    expect(state().settingsOpening).toEqual({ page: "tools:hooks", item: "h1" });
  });

  it("gives way to settings that are opened by key", () => {
    // Nothing is unread, so opening the list has no reason to report anything.
    main.tell("onNotifications", feed(0));
    root.toggleNotifications(true);
    main.tell("onShowSettings", undefined);
    expect(state()).toMatchObject({ showNotifications: false, settingsOpening: { page: "account" } });
  });
});

test("logging out is asked about, and leads home", async () => {
  // Says no at first, and must keep the request from being made at all.
  const ask = vi.fn(async () => false);
  answers.logout = () => ({ configured: false });
  root = createChatRoot({ api: main.api, schedule: () => () => {}, ask });
  await root.showSession("b");
  await root.logOut();
  expect(main.called("logout")).toEqual([]);
  // From here on the answer is yes, and the settings that logout gives back replace the old ones.
  ask.mockResolvedValue(true);
  await root.logOut();
  expect(state()).toMatchObject({ view: "home", settings: { configured: false } });
});

test("in a narrow window the sidebar goes once a chat is chosen, and is back when there is room", async () => {
  // Takes the place of a media query: matches says whether the window is narrow, and the event
  // tells of a change.
  const narrow = Object.assign(new EventTarget(), { matches: true });
  root = createChatRoot({ api: main.api, schedule: () => () => {}, narrow });
  root.start();
  expect(state().sidebarCollapsed).toBe(true);
  // The user opens it by hand, and choosing a chat closes it again.
  root.setSidebarCollapsed(false);
  await root.showSession("b");
  expect(state().sidebarCollapsed).toBe(true);
  // Changed before the event is sent, as the listener has to find the new value.
  narrow.matches = false;
  narrow.dispatchEvent(new Event("change"));
  expect(state().sidebarCollapsed).toBe(false);
});

describe("an approval", () => {
  it("opens its session, below settings that are open, and is asked about once", async () => {
    root.openSettingsAt("tools:hooks");
    main.approval({ id: "ap_1", sessionId: "a" });
    // The same request twice, while its chat is still being opened for the first one.
    main.approval({ id: "ap_1", sessionId: "a" });
    await settled();
    expect(state()).toMatchObject({ shownSession: "a", settingsOpening: { page: "tools:hooks" } });
    expect(state().approvals).toHaveLength(1);
    // It leaves the list without waiting for the main process to confirm.
    root.resolveApproval("ap_1", (api) => api.approve("ap_1", true));
    expect(state().approvals).toEqual([]);
    expect(main.called("approve")).toEqual([["ap_1", true]]);
  });

  it("that is answered while its session opens never shows", async () => {
    main.approval({ id: "ap_2", sessionId: "a" });
    // Comes while the chat is still opening, when the request isn't in the store yet and so can't
    // be taken out of it.
    main.approvalResolved("ap_2");
    await settled();
    expect(state().approvals).toEqual([]);
  });

  it("that waited before the window opened is shown with its session", async () => {
    // The second names no session, so the chat to open is that of the first.
    const approvals = [{ id: "ap_3", sessionId: "a" }, { id: "ap_4" }] as ApprovalRequest[];
    answers.pendingApprovals = () => ({ sessionId: null, busy: false, approvals });
    answers.loadSession = (id: string) => {
      // Answers the second request in the middle of opening the chat; it must not show up
      // afterwards.
      main.approvalResolved("ap_4");
      return { id, live: false, events: [], hookProvenance: null };
    };
    root = createChatRoot({ api: main.api, schedule: () => () => {} });
    root.start();
    await settled();
    expect(state()).toMatchObject({ shownSession: "a", approvals: [{ id: "ap_3" }] });
  });
});

describe("a trigger's draft", () => {
  const prefill = { text: "File ", triggerId: "tr_a", prefillKey: "td_1", inputRange: { start: 5, end: 5 } };

  it("takes the composer's place, is sent as it stands, and leaves what was written with its chat", async () => {
    await root.showSession("b");
    // Belongs to "b" and has to be there again once the trigger's draft is done with.
    write("half a thought");
    main.send("onComposerPrefill", prefill);
    expect(draft().text).toBe("File ");
    expect(state()).toMatchObject({ triggerInputRange: { start: 5, end: 5 }, view: "session" });
    // The main process answers with a code, which the composer turns into a sentence for the user.
    answers.startChat = () => ({ ok: false, error: "input-required" });
    expect(await root.submitPrompt()).toBe(false);
    expect(draft().error).toBe("Add the required one-line input in the Trigger slot before sending.");
    expect(draft().text).toBe("File ");

    // The draft is reported as claimed while the request is still under way, so the success that
    // follows must find its text gone without an error.
    answers.startChat = () => {
      main.send("onTriggerDraftResolved", { token: "td_1", status: "claimed" });
      return { ok: true };
    };
    write("File a crash ");
    expect(draft().error).toBe("");
    expect(await root.submitPrompt()).toBe(true);
    // The space at the end is still there, unlike in an ordinary message, and the trigger's key
    // goes along.
    expect(main.called("startChat").at(-1)).toEqual(["File a crash ", undefined, "td_1", []]);
    expect(draft().text).toBe("");
    await root.showSession("b");
    expect(draft().text).toBe("half a thought");
    // A draft that was sent is claimed, not given up, so it isn't cleared in the main process.
    expect(main.called("clearTriggerOpener")).toEqual([]);
  });

  it("waits with its pictures while the program shows another chat", async () => {
    main.send("onComposerPrefill", prefill);
    root.changeDraft({ images: [image] });
    // The program changes the chat here, not the user, so the draft is put aside and not dropped.
    main.approval({ id: "ap", sessionId: "a" });
    await settled();
    expect(state().shownSession).toBe("a");
    expect(draft()).toMatchObject({ text: "", images: [] });
    // Text for the other chat must not end up in the trigger's draft.
    write("for a");
    root.goHome();
    expect(draft().text).toBe("File ");
    await root.submitPrompt();
    // Text, key and picture have all survived the detour.
    expect(main.called("startChat")).toEqual([["File ", undefined, "td_1", [image]]]);
  });

  // An expired draft keeps its text, which is put below what was written; the text of a replaced
  // one is dropped, as another takes its place.
  it.each([
    ["has grown old", "expired", "half a thought\n\nFile "],
    ["is replaced", "replaced", "half a thought"],
  ])("that %s while it waits leaves what was written for a new chat", async (_, status, left) => {
    write("half a thought");
    main.send("onComposerPrefill", prefill);
    main.approval({ id: "ap", sessionId: "a" });
    await settled();
    // Told while the draft isn't on screen, so there is no composer to correct, just what is kept
    // for later.
    main.send("onTriggerDraftResolved", { token: "td_1", status });
    await root.startNewChat();
    expect(draft().text).toBe(left);
  });

  it.each([
    ["", () => null],
    [", also to a window that has just asked for the draft", () => prefill],
  ])("comes with what was filled in in the small window%s, which stays theirs", async (_, waiting) => {
    // The second case answers with the untouched draft at the start, before the filled-in one
    // arrives. The later one has to win.
    answers.triggerDraftBootstrap = waiting;
    root = createChatRoot({ api: main.api, schedule: () => () => {} });
    root.start();
    await settled();
    main.send("onComposerPrefill", { ...prefill, text: "File a le", inputRange: null });
    // A trigger's draft has a place of its own, named by its key.
    expect(draft("td_1").text).toBe("File a le");
    await root.startNewChat();
    // The words were filled in by the user, so beginning anew hands them over to the new chat.
    expect(draft(newChat).text).toBe("File a le");
  });

  it.each([
    ["home", () => root.goHome()],
    ["to another chat", () => root.showSession("b")],
    ["to the runs of a hook", () => root.showHookActivity("h")],
  ])("goes when the user goes %s, unless they have written something into it", async (_, leave) => {
    main.send("onComposerPrefill", prefill);
    await leave();
    // Nothing was changed in it, so leaving gives it up in the main process too.
    expect(main.called("clearTriggerOpener")).toEqual([["td_1"]]);
    expect([draft().text, draft("td_1").text]).toEqual(["", ""]);

    main.send("onComposerPrefill", { ...prefill, prefillKey: "td_2" });
    // One change by the user is enough for the draft to outlast the same step.
    write("File a leak");
    await leave();
    root.goHome();
    await root.submitPrompt();
    // Sent from home, still under its key, and as the only chat that was started.
    expect(main.called("startChat")).toEqual([["File a leak", undefined, "td_2", []]]);
  });

  it("goes when the user begins anew, but for what they have written, and stays when it has grown old", async () => {
    main.send("onComposerPrefill", prefill);
    await root.startNewChat();
    expect(main.called("clearTriggerOpener")).toEqual([["td_1"]]);
    expect(draft().text).toBe("");
    main.send("onComposerPrefill", { ...prefill, prefillKey: "td_3" });
    write("File a leak");
    await root.startNewChat();
    // Beginning anew drops the trigger but keeps the words, now as an ordinary draft.
    expect(draft().text).toBe("File a leak");
    // Clears them, so that the next part starts from an empty composer.
    write("");

    main.send("onComposerPrefill", { ...prefill, prefillKey: "td_2" });
    write("File a crash");
    main.send("onTriggerDraftResolved", { token: "td_2", status: "expired" });
    await root.submitPrompt();
    // The text outlives the expired draft, but its key is no longer sent along.
    expect(main.called("startChat").at(-1)).toEqual(["File a crash", undefined, undefined, []]);
  });
});
