/** Where the user writes: a text box that grows, a menu of tools, images, and what the next turn runs with. */
import {
  type ClipboardEvent,
  type DragEvent,
  type KeyboardEvent,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useMemo,
  useState,
} from "react";
import { fencedText } from "../../../../common/text/fences.ts";
import { toolMentions } from "../../../../common/tools/toolMention.ts";
import { IconButton, keepFocus } from "../../../shared/controls/controls.tsx";
import { CircleStop, Mic, X } from "../../../shared/controls/icons.ts";
import {
  filesFromPaste,
  filesFromTransfer,
  transferHasImages,
} from "../../../shared/controls/transferredFiles.ts";
import { useStore } from "../../../shared/state/store.ts";
import { enterAction } from "../../../shared/text/composerKeys.ts";
import { textDirection } from "../../../shared/text/textDirection.ts";
import type { DictationState } from "../../../shared/voice/dictationClient.ts";
import type { ChatRoot } from "../state/chatRoot.ts";
import { draftOf, draftPlace, isShownTurnRunning } from "../state/chatState.ts";
import { starterToolCatalog } from "../tools/model/starterTools.ts";
import { VoiceSettingsMessage } from "../voice/VoiceSettingsMessage.tsx";
import { isLiveActive } from "../voice/voice.ts";
import styles from "./Composer.module.css";
import { autoGrowComposer } from "./composerHeight.ts";
import { FolderPickers } from "./FolderPickers.tsx";
import { HookLine } from "./HookLine.tsx";
import { SendButton } from "./SendButton.tsx";
import { ToolMenu, toolMenuId, toolOptionId } from "./ToolMenu.tsx";
import { TurnPickers } from "./TurnPickers.tsx";
import {
  type ComposerTool,
  meantEntry,
  pickToolMenuItem,
  type ToolMenuItem,
  type ToolMenuState,
  toolMenuAt,
  toolMenuItems,
} from "./toolMenu.ts";
import { useComposerImages } from "./useComposerImages.ts";
import { type ComposerDictation, useDictation } from "./useDictation.ts";
import { WaitingMessages } from "./WaitingMessages.tsx";

/**
 * Brought into the form of `ComposerTool`, so the menu can list them beside the installed ones.
 * They don't depend on the state, so they are made once for the module.
 */
const starterTools = starterToolCatalog.map(({ name, description }) => ({
  name,
  description,
  disabled: false,
  installed: false,
}));

export interface ComposerProps {
  root: ChatRoot;
  composerRef: RefObject<HTMLTextAreaElement | null>;
}

/**
 * The draft lives in the root's store, and the text box is only kept equal to it. Typing goes from
 * `onChange` to the draft and on to `updateMenu`; dictation, a message taken back or an emptied
 * draft arrive the other way, through the first layout effect. Enter, the send button and
 * dictation all end in `send`. What concerns just this view, such as the menu, the highlight and a
 * drag, is local state.
 */
export function Composer({ root, composerRef }: ComposerProps) {
  // Until the settings have arrived, tools count as on, because only an explicit false turns them
  // off.
  const { draft, liveVisible, toolsEnabled, triggers } = useStore(root.store, (state) => ({
    draft: draftOf(state),
    liveVisible: isShownTurnRunning(state),
    toolsEnabled: state.settings?.toolsEnabled !== false,
    triggers: state.triggers,
  }));
  const { text, error } = draft;
  const images = useComposerImages(root);
  const tools = useKnownTools(root);
  const [menu, setMenu] = useState<ToolMenuState | null>(null);
  /** The entry that the user has moved to. */
  const [highlight, setHighlight] = useState<number | null>(null);
  // Spans the whole of one submission, and also disables the send button.
  const [isSending, setSending] = useState(false);
  // How many nested elements the drag has entered and not yet left; above 0 the section is shown
  // as a drop target.
  const [dragDepth, setDragDepth] = useState(0);
  const offered = { triggers, tools: toolsEnabled ? tools : [] };
  const entries = menu ? toolMenuItems(offered, menu) : [];
  // While the user hasn't moved in the menu, `meantEntry` decides whether what was typed points at
  // an entry. After that their own highlight counts. A value of -1 means that nothing is chosen,
  // so Enter goes on to send.
  const chosen = menu && highlight === null ? meantEntry(entries, menu) : (highlight ?? -1);
  // With tools off an empty menu is shown too, since it carries the notice about that.
  const isMenuShown = menu !== null && (entries.length > 0 || !toolsEnabled);
  const platform = root.api.platform;
  // Before whatever sets the caret. As a `value`, React would write a long text back into the page at each key.
  useLayoutEffect(() => {
    const box = composerRef.current;
    if (!box) return;
    // After a key press the box already holds the new text. This writes when the draft was changed
    // from elsewhere, such as by dictation.
    if (box.value !== text) box.value = text;
    autoGrowComposer(box);
  }, [text, composerRef]);
  // Sentences that dictation finishes go through the same `send` as Enter, so they too are held
  // back while another message is being sent or images are being read.
  const dictation = useDictation(root, composerRef, () => void send(root.submitPrompt));
  useInputRange(root, composerRef);

  useEffect(() => {
    const box = composerRef.current;
    if (!box || typeof ResizeObserver === "undefined") return;
    // Growing the box changes its height, which wakes the observer again. Comparing widths ends
    // that circle, as only another width wraps the lines differently.
    let width = box.clientWidth;
    const observer = new ResizeObserver(() => {
      if (box.clientWidth === width) return;
      width = box.clientWidth;
      autoGrowComposer(box);
    });
    observer.observe(box);
    return () => observer.disconnect();
  }, [composerRef]);

  /** Opens, narrows or closes the menu of tools for the word at the caret. */
  function updateMenu(element: HTMLTextAreaElement) {
    // Reads the element and not the draft, because the draft of this render may be one key behind.
    const next = toolMenuAt(element.value, element.selectionStart);
    setMenu(next);
    // The highlight is an index into the entries. When "/gr" becomes "/gre" the list may be a
    // different one and the same index another tool, so it is dropped. A caret event that leaves
    // word and query as they were keeps it.
    if (next?.start !== menu?.start || next?.query !== menu?.query) setHighlight(null);
  }

  function pick(entry: ToolMenuItem) {
    const box = composerRef.current;
    if (!menu || !box) return;
    // Inserting the text can itself fire `onChange` and so `updateMenu`. The menu is therefore
    // closed after it, not before.
    pickToolMenuItem(box, menu, entry);
    setMenu(null);
    // A trigger does more than leave its text: the root is told to pull it as well.
    if (entry.kind === "trigger") root.pullTrigger(entry.trigger.id);
  }

  // The one way out for a message. `submit` says how it is to run: as a normal turn, in the
  // background, or however the send button asks.
  async function send(submit: ChatRoot["submitPrompt"]) {
    // An image that is still being read isn't in the draft yet, so a message sent now would leave
    // without it. The press is ignored and the text stays.
    if (isSending || images.isAttaching()) return;
    setSending(true);
    setMenu(null);
    // Taken before anything is submitted and whichever way is chosen, so that words sent by hand
    // aren't sent again when their final transcript comes. Dictated text goes out as a voice
    // prompt, but only in place of the normal submission; a background run stays one.
    const isDictated = dictation.takePending();
    await (isDictated && submit === root.submitPrompt ? root.submitVoicePrompt : submit)();
    setSending(false);
  }

  /** Whether the open menu had a use for the key. */
  function menuTakes({ key, shiftKey, ctrlKey, metaKey, altKey }: KeyboardEvent): boolean {
    // Comes before the check for modifiers, so Escape closes the menu with any of them held.
    if (key === "Escape") {
      setMenu(null);
      return true;
    }
    const entry = entries[chosen];
    // Undefined for all keys but the two arrows, and those then fall through to the composer.
    const step = { ArrowDown: 1, ArrowUp: -1 }[key];
    // Combinations such as Shift+Enter keep their meaning in the text box while the menu is open.
    if (shiftKey || ctrlKey || metaKey || altKey) return false;
    if (entry && (key === "Enter" || key === "Tab")) pick(entry);
    else if (step && entries.length > 0) {
      // With nothing chosen, Down goes from -1 to 0, the first entry. Up would land on the last
      // but one, so it starts from 0 instead: with 3 entries, (0 - 1 + 3) % 3 is 2, the last.
      // Adding the length keeps the remainder from going negative.
      const from = chosen < 0 && step < 0 ? 0 : chosen;
      const next = (from + step + entries.length) % entries.length;
      setHighlight(next);
      // The option is already in the page, as moving the highlight doesn't change which entries
      // are listed.
      document.getElementById(toolOptionId(next))?.scrollIntoView({ block: "nearest" });
    } else return false;
    return true;
  }

  function onKeyDown(event: KeyboardEvent<HTMLTextAreaElement>) {
    // The keys of an input method belong to it until it has composed its text.
    if (event.nativeEvent.isComposing) return;
    // The menu is asked first. What it has no use for, such as Enter with nothing chosen, goes on
    // to the send keys below.
    if (isMenuShown && menuTakes(event)) {
      event.preventDefault();
      return;
    }
    const action = enterAction(event.nativeEvent, platform);
    // Any other answer leaves the key to the browser, which is how a new line gets into the text.
    if (action !== "send" && action !== "background") return;
    event.preventDefault();
    void send(action === "send" ? root.submitPrompt : root.runInBackground);
  }

  // Entering a child is reported before leaving its parent, so a plain flag would flicker. The
  // depth goes 1, 2, 1 instead and stays above 0 until the drag has left the section. Dragging
  // over passes 0: it must prevent the default for a drop to be allowed, but doesn't count.
  const onDrag = (change: number) => (event: DragEvent) => {
    if (!transferHasImages(event.dataTransfer)) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = "copy";
    setDragDepth((depth) => depth + change);
  };
  /** Text goes its usual way. */
  function attach(files: readonly File[], event: ClipboardEvent | DragEvent) {
    // Returning before `preventDefault` matters to `onPaste` too, which tells by
    // `defaultPrevented` whether images or text were pasted.
    if (files.length === 0) return;
    event.preventDefault();
    void images.attachImages(files);
  }
  function onDrop(event: DragEvent) {
    // A drop isn't followed by a leave event, so the depth would otherwise stay up and the section
    // marked.
    setDragDepth(0);
    attach(filesFromTransfer(event.dataTransfer), event);
  }

  return (
    <section
      className={styles.composer}
      data-drop={dragDepth > 0}
      onDragEnter={onDrag(1)}
      onDragOver={onDrag(0)}
      onDragLeave={() => setDragDepth((depth) => Math.max(0, depth - 1))}
      onDrop={onDrop}
      aria-label="Message"
    >
      {error && (
        <p className={styles.error} role="alert">
          {error}
        </p>
      )}
      <WaitingMessages
        queue={draft.queue}
        onTakeBack={(message) => {
          // The place is read at the click, so the message returns to the draft that is shown at
          // that moment.
          root.takeBack(draftPlace(root.store.get()), message);
          composerRef.current?.focus();
        }}
      />
      <FolderPickers root={root} />
      <HookLine root={root} />
      <ToolChips
        text={text}
        toolsEnabled={toolsEnabled}
        onOpen={(name) => root.openSettingsAt("tools:installed", name)}
      />
      <ImageStrip images={images} />
      <div className={styles.field}>
        {isMenuShown && (
          <ToolMenu
            entries={entries}
            chosen={chosen}
            toolsEnabled={toolsEnabled}
            onPoint={setHighlight}
            onPick={pick}
            onClose={() => setMenu(null)}
          />
        )}
        <textarea
          ref={composerRef}
          rows={1}
          dir={textDirection(text)}
          autoComplete="off"
          aria-label="Message to Mivo"
          aria-autocomplete="list"
          aria-controls={isMenuShown ? toolMenuId : undefined}
          aria-activedescendant={isMenuShown && chosen >= 0 ? toolOptionId(chosen) : undefined}
          placeholder={
            toolsEnabled
              ? "Describe a task — / or $ for tools, ⇧⏎ for a new line"
              : "Ask a question — tools are off, ⇧⏎ for a new line"
          }
          onChange={({ target }) => {
            // The draft is stored first; the menu then goes by the box itself, where text and
            // caret already agree.
            root.changeDraft({ text: target.value });
            updateMenu(target);
          }}
          onClick={({ currentTarget }) => updateMenu(currentTarget)}
          onSelect={({ currentTarget }) => menu && updateMenu(currentTarget)}
          onFocus={() => void root.api.warm().catch(() => {})}
          onKeyDown={onKeyDown}
          onPaste={(event) => {
            attach(filesFromPaste(event.clipboardData), event);
            if (event.defaultPrevented) return;
            // If the scroll bar came only after a long text, all of it would be laid out twice.
            autoGrowComposer(event.currentTarget, event.clipboardData.getData("text"));
          }}
        />
        <MicrophoneButton root={root} dictation={dictation} />
        {liveVisible && (
          <IconButton
            label="Stop the running task"
            title="Stop the running task (Esc)"
            onMouseDown={keepFocus}
            onClick={root.stop}
          >
            <CircleStop size={20} />
          </IconButton>
        )}
        <SendButton root={root} liveVisible={liveVisible} canSend={!isSending} onSend={send} />
      </div>
      <TurnPickers root={root} />
      {(dictation.error || dictationHints[dictation.state]) && (
        <p className={styles.hint} role="status">
          {dictation.error ? (
            <VoiceSettingsMessage
              message={dictation.error}
              onOpenVoiceSettings={() => root.openSettingsAt("voice")}
            />
          ) : (
            dictationHints[dictation.state]
          )}
        </p>
      )}
    </section>
  );
}

/**
 * The states without an entry show no line at all. An error takes the place of the hint.
 */
const dictationHints: Partial<Record<DictationState, string>> = {
  listening: "Listening — each sentence runs when you finish it. Click the mic to stop.",
  held: "Reading the answer — click the mic to pause it and speak.",
};

/**
 * Live listening and dictation exclude each other here: while live is active the button is
 * disabled and says so. It is also disabled while dictation is starting, so a second press can't
 * toggle it halfway.
 */
function MicrophoneButton({ root, dictation }: { root: ChatRoot; dictation: ComposerDictation }) {
  const liveListening = useStore(root.voice.store, isLiveActive);
  const isListening = dictation.state === "listening";
  const name = isListening ? "Stop dictation" : "Start dictation";
  const label = liveListening ? "Live is listening" : name;
  return (
    <IconButton
      label={label}
      title={liveListening || isListening ? label : "Dictate — each sentence runs as you finish saying it"}
      aria-pressed={isListening}
      data-listening={isListening}
      disabled={liveListening || dictation.state === "starting"}
      onMouseDown={keepFocus}
      // The button moves to where Stop was: the second half of a double click there must not open the microphone.
      onClick={({ detail }) => (isListening || detail < 2) && dictation.toggle()}
    >
      <Mic size={18} />
    </IconButton>
  );
}

/**
 * Shows the images of the draft and, apart from them, the error, which may be there with no image
 * attached.
 */
function ImageStrip({ images: { images, error, remove } }: { images: ReturnType<typeof useComposerImages> }) {
  return (
    <>
      {images.length > 0 && (
        <ul className={styles.images} aria-label="Attached images">
          {images.map(({ id, name, dataUrl }, index) => {
            // Counted from 1 for the reader, so the first one is "Attached image 1: 1.png". The
            // key is the id, which doesn't shift when an earlier image is removed.
            const description = `Attached image ${index + 1}: ${name}`;
            return (
              <li key={id}>
                <img src={dataUrl} alt={description} />
                <IconButton label={`Remove attached image ${name}`} onClick={() => remove(id)}>
                  <X size={13} />
                </IconButton>
              </li>
            );
          })}
          <li className={styles.hint}>Up to 4 images, 1500 KiB total.</li>
        </ul>
      )}
      {error && (
        <p className={styles.error} role="alert">
          {error}
        </p>
      )}
    </>
  );
}

function ToolChips({
  text,
  toolsEnabled,
  onOpen,
}: {
  text: string;
  toolsEnabled: boolean;
  onOpen(name: string): void;
}) {
  // Worked out from the text at each render, so a chip goes as soon as its mention is deleted.
  // With tools off the chips stay, marked as off, and their title says that the reference is
  // ignored.
  const names = toolMentions(text);
  if (names.length === 0) return null;
  return (
    <ul className={styles.chips} aria-label="Tools referenced in this message">
      {names.map((name) => (
        <li key={name} data-off={!toolsEnabled}>
          <button
            type="button"
            title={`${toolsEnabled ? "" : "Tools are off — this reference is ignored. "}Open ${name} details`}
            onClick={() => onOpen(name)}
          >
            {name}
          </button>
        </li>
      ))}
    </ul>
  );
}

/** Marks what is to be filled in, as soon as the composer can be seen. */
function useInputRange({ store }: ChatRoot, composerRef: ComposerProps["composerRef"]): void {
  // While the settings are opening or open, the range is held back as null. It stays in the store,
  // so the effect runs once they are gone.
  const range = useStore(store, (state) => (state.settingsOpening ? null : state.triggerInputRange));
  // Must run after the effect that writes the draft into the box: the browser cuts a selection
  // down to the length of the text it finds, so 5 to 9 in an empty box would come to nothing.
  useLayoutEffect(() => {
    const box = composerRef.current;
    if (!range || !box) return;
    box.focus();
    box.setSelectionRange(range.start, range.end);
    // Used up at once, or a later render with the same box could take the focus and the selection
    // from the user again.
    store.set({ triggerInputRange: null });
  }, [range, store, composerRef]);
}

/** The installed ones, then those that could be added. */
function useKnownTools({ store }: ChatRoot): ComposerTool[] {
  // Subscribes to the tools alone. Together with the memo this keeps the list the same object
  // while the user types, though the composer renders at each key.
  const tools = useStore(store, (state) => state.tools);
  return useMemo(() => {
    // Holds the names of tools that are turned off as well, so a starter tool isn't offered for
    // adding when it is already installed but disabled.
    const names = new Set(tools.map(({ name }) => name));
    return [
      ...tools.map(({ name, description, enabled }) => ({
        name,
        description: fencedText(description),
        disabled: !enabled,
        installed: true,
      })),
      ...starterTools.filter(({ name }) => !names.has(name)),
    ];
  }, [tools]);
}
