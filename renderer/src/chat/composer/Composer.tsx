/** Where the user writes: a text box that grows, a menu of tools, images, and what the next turn runs with. */
import {
  type ClipboardEvent,
  type DragEvent,
  type KeyboardEvent,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useState,
} from "react";
import { isRecord, textOf } from "../../../../common/records.ts";
import { toolMentions } from "../../../../common/toolMention.ts";
import { enterAction } from "../../../composerKeys.ts";
import { IconButton } from "../../../controls.tsx";
import { CircleStop, X } from "../../../icons.ts";
import { consumeEscape } from "../../../popUps.ts";
import { useStore } from "../../../store.ts";
import type { ChatRoot } from "../state/chatRoot.ts";
import { isShownTurnRunning } from "../state/chatState.ts";
import styles from "./Composer.module.css";
import { autoGrowComposer } from "./composerHeight.ts";
import { FolderPickers } from "./FolderPickers.tsx";
import { filesFromTransfer, transferHasImages } from "./imageFiles.ts";
import { SendButton } from "./SendButton.tsx";
import { ToolMenu } from "./ToolMenu.tsx";
import { TurnPickers } from "./TurnPickers.tsx";
import { type ComposerTool, pickTool, type ToolMenuState, toolMenuAt, toolMenuEntries } from "./toolMenu.ts";
import { useComposerImages } from "./useComposerImages.ts";

export interface ComposerProps {
  root: ChatRoot;
  textbox: RefObject<HTMLTextAreaElement | null>;
}

export function Composer({ root, textbox }: ComposerProps) {
  const { draftText, isRunning, toolsEnabled, error, queue } = useStore(root.store, (state) => ({
    draftText: state.draftText,
    isRunning: isShownTurnRunning(state),
    toolsEnabled: state.settings?.toolsEnabled !== false,
    error: state.composerError,
    queue: state.queue,
  }));
  const images = useComposerImages();
  const tools = useInstalledTools(root);
  const [menu, setMenu] = useState<ToolMenuState | null>(null);
  const [highlight, setHighlight] = useState(0);
  const [isSending, setSending] = useState(false);
  const [dragDepth, setDragDepth] = useState(0);
  const entries = menu && toolsEnabled ? toolMenuEntries(tools, menu) : [];
  const chosen = Math.min(highlight, entries.length - 1);
  const platform = root.api.platform;

  // biome-ignore lint/correctness/useExhaustiveDependencies: the height follows the text
  useLayoutEffect(() => {
    if (textbox.current) autoGrowComposer(textbox.current);
  }, [draftText, textbox]);

  function look(element: HTMLTextAreaElement) {
    setMenu(toolMenuAt(element.value, element.selectionStart));
    setHighlight(0);
  }

  function pick(tool: ComposerTool) {
    const element = textbox.current;
    if (!menu || !element) return;
    const picked = pickTool(element.value, element.selectionStart, menu, tool.name);
    root.changeDraft(picked.text);
    setMenu(null);
    requestAnimationFrame(() => {
      element.focus();
      element.setSelectionRange(picked.caret, picked.caret);
    });
  }

  async function send(submit: ChatRoot["submitPrompt"]) {
    if (isSending || images.isAttaching) return;
    setSending(true);
    const sent = images.images;
    try {
      if (await submit(sent)) images.clearSent(sent);
    } catch {
      images.setError("Mivo could not send these images. They are still attached so you can retry.");
    } finally {
      setSending(false);
    }
  }

  function onKeyDown(event: KeyboardEvent<HTMLTextAreaElement>) {
    // The keys of an input method belong to it until it has composed its text.
    if (event.nativeEvent.isComposing) return;
    if (menu && entries.length > 0) {
      const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
      const tool = entries[chosen];
      if (step) setHighlight((chosen + step + entries.length) % entries.length);
      else if ((event.key === "Enter" || event.key === "Tab") && tool) pick(tool);
      else if (event.key === "Escape") {
        consumeEscape(event.nativeEvent);
        setMenu(null);
      } else return;
      event.preventDefault();
      return;
    }
    const action = enterAction(event.nativeEvent, platform);
    if (action !== "send" && action !== "background") return;
    event.preventDefault();
    void send(action === "send" ? root.submitPrompt : root.runInBackground);
  }

  const onDrag = (change: number) => (event: DragEvent) => {
    if (!transferHasImages(event.dataTransfer)) return;
    event.preventDefault();
    setDragDepth((depth) => Math.max(0, depth + change));
  };
  function onDrop(event: DragEvent) {
    event.preventDefault();
    setDragDepth(0);
    void images.attach(filesFromTransfer(event.dataTransfer));
  }
  function onPaste(event: ClipboardEvent) {
    const files = filesFromTransfer(event.clipboardData);
    if (files.length === 0) return;
    event.preventDefault();
    void images.attach(files);
  }

  return (
    <section
      className={styles.composer}
      data-drop={dragDepth > 0}
      onDragEnter={onDrag(1)}
      onDragOver={onDrag(0)}
      onDragLeave={onDrag(-1)}
      onDrop={onDrop}
      aria-label="Message"
    >
      {error && (
        <p className={styles.error} role="alert">
          {error}
        </p>
      )}
      {queue.length > 0 && (
        <p className={styles.hint} role="status">
          {queue.length === 1 ? "1 message waits" : `${queue.length} messages wait`} for this turn to end.
        </p>
      )}
      <FolderPickers root={root} />
      <ImageStrip images={images} />
      <ToolChips text={draftText} toolsEnabled={toolsEnabled} />
      <div className={styles.field}>
        {menu && (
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
          ref={textbox}
          rows={1}
          value={draftText}
          autoComplete="off"
          aria-label="Message to Mivo"
          placeholder={
            toolsEnabled
              ? "Describe a task — / or $ for tools, ⇧⏎ for a new line"
              : "Ask a question — tools are off, ⇧⏎ for a new line"
          }
          onChange={({ target }) => {
            root.changeDraft(target.value);
            look(target);
          }}
          onClick={({ currentTarget }) => look(currentTarget)}
          onFocus={() => void root.api.warm().catch(() => {})}
          onKeyDown={onKeyDown}
          onPaste={onPaste}
        />
        {isRunning && (
          <IconButton label="Stop the running task (Esc)" onClick={root.stop}>
            <CircleStop size={20} />
          </IconButton>
        )}
        <SendButton root={root} isRunning={isRunning} canSend={!isSending} onSend={send} />
      </div>
      <TurnPickers root={root} />
    </section>
  );
}

function ImageStrip({ images: { images, error, remove } }: { images: ReturnType<typeof useComposerImages> }) {
  return (
    <>
      {images.length > 0 && (
        <ul className={styles.images} aria-label="Attached images">
          {images.map(({ id, name, dataUrl }, index) => (
            <li key={id}>
              <img src={dataUrl} alt={`Attached ${index + 1}: ${name}`} />
              <IconButton label={`Remove attached image ${name}`} onClick={() => remove(id)}>
                <X size={13} />
              </IconButton>
            </li>
          ))}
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

function ToolChips({ text, toolsEnabled }: { text: string; toolsEnabled: boolean }) {
  const names = toolMentions(text);
  if (names.length === 0) return null;
  return (
    <ul className={styles.chips} aria-label="Tools referenced in this message">
      {names.map((name) => (
        <li
          key={name}
          data-off={!toolsEnabled}
          title={toolsEnabled ? undefined : "Tools are off — this reference is ignored."}
        >
          {name}
        </li>
      ))}
    </ul>
  );
}

function useInstalledTools({ api }: ChatRoot): ComposerTool[] {
  const [tools, setTools] = useState<ComposerTool[]>([]);
  useEffect(() => {
    let isGone = false;
    api
      .listTools()
      .then((rows) => {
        if (isGone) return;
        const known = rows.filter(isRecord).map(({ name, description, enabled }) => ({
          name: textOf(name),
          description: textOf(description),
          disabled: enabled === false,
        }));
        setTools(known);
      })
      .catch(() => {});
    return () => {
      isGone = true;
    };
  }, [api]);
  return tools;
}
