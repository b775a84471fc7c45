/** Asks the user about one tool call. Nothing runs until they choose. */
import {
  type KeyboardEvent,
  type MouseEvent,
  type Ref,
  useEffect,
  useImperativeHandle,
  useRef,
  useState,
} from "react";
import type { PageApi } from "../../../../common/pages/channels/pageChannels.ts";
import type { ApprovalRequest } from "../../../../common/pages/pageRecords.ts";
import { joinLabel, neutraliseLabel } from "../../../../common/text/labels.ts";
import { reportAspects } from "../../../../common/tools/reportAspects.ts";
import { Button, LinkButton } from "../../../shared/controls/controls.tsx";
import { ShieldCheck, TriangleAlert } from "../../../shared/controls/icons.ts";
import { isScrolled, keepInPlace } from "../../../shared/controls/keepInPlace.ts";
import { returnFocus } from "../../../shared/controls/popUps.ts";
import { ScrollBox } from "../../../shared/controls/ScrollBox.tsx";
import { CallBlock } from "../transcript/calls/CallBlock.tsx";
import { DiffText } from "../transcript/calls/DiffText.tsx";
import { callDisplay, visibleDiff, visibleTexts } from "../transcript/model/callDisplay.ts";
import outputStyles from "../transcript/rowParts/CallOutput.module.css";
import styles from "./ApprovalCard.module.css";
import { useReadiness } from "./useReadiness.ts";

export interface ApprovalCardProps {
  request: ApprovalRequest;
  /** Only the first card takes the keyboard, and only from nobody. */
  takesFocus: boolean;
  onResolve: (id: string, send: (api: PageApi) => Promise<unknown>) => void;
  /** Shows the commands that run unasked. */
  onOpenAllowlist?: (() => void) | undefined;
  cardRef?: Ref<HTMLElement>;
}

export function approvalNote({ hookId, hookName }: Pick<ApprovalRequest, "hookId" | "hookName">): string {
  const note = "Nothing runs until you choose.";
  if (!hookId) return note;
  const name = joinLabel([{ theirs: hookName?.trim() || "Hook" }]);
  return `${note} This is an unattended run from the hook ${name}.`;
}

export function ApprovalCard({
  request,
  takesFocus,
  onResolve,
  onOpenAllowlist,
  cardRef,
}: ApprovalCardProps) {
  const { id, danger, reason, cost, curatable, curateScope, hookId } = request;
  const [aspects, setAspects] = useState<"above" | "below" | null>(null);
  const card = useRef<HTMLElement>(null);
  useImperativeHandle(cardRef, () => card.current as HTMLElement);
  const run = useRef<HTMLButtonElement>(null);
  const before = useRef<Element | null>(null);
  const { isSeen, ...ready } = useReadiness(card, takesFocus);
  const takesKeys = takesFocus && isSeen;
  useEffect(() => {
    if (!takesKeys) return;
    before.current = document.activeElement;
    if (isNobodys(before.current)) run.current?.focus({ preventScroll: true });
    return () => returnFocus(before.current);
  }, [takesKeys]);
  function onKeyDown(event: KeyboardEvent) {
    if (event.repeat && event.key === "Enter") event.preventDefault();
    // A user who was about to write goes on in their text box: here, the space after their first word would run the
    // call.
    else if (isLetter(event) && isEmptyTextBox(before.current)) before.current.focus();
  }
  /**
   * A press that was begun before the card could be read decides nothing, and neither does the rest of a double click
   * whose beginning answered the card that stood here. Keys count as clicks without a number.
   */
  function onClick(event: MouseEvent) {
    const isMeant = event.detail === 0 ? ready.keys : event.detail === 1 && ready.pointer;
    if (!isMeant) event.stopPropagation();
  }
  /** The buttons stay under the pointer: a conversation that fills the window is held at its end, a short one at its top. */
  function toggleAspects({ currentTarget }: MouseEvent<HTMLElement>) {
    const side = isScrolled(currentTarget) ? "above" : "below";
    keepInPlace(currentTarget, () => setAspects(aspects ? null : side));
  }
  const resolve = (send: (api: PageApi) => Promise<unknown>) => onResolve(id, send);
  let always = curateScope === "folder" ? "Always allow in this folder" : "Always allow";
  if (hookId) always = "Always approve for this hook";

  return (
    <article
      ref={card}
      className={styles.card}
      data-danger={danger}
      data-ready={ready.pointer}
      aria-label="Approval needed"
      onClickCapture={onClick}
      onKeyDownCapture={onKeyDown}
    >
      <h3>
        {danger ? <TriangleAlert size={16} /> : <ShieldCheck size={16} />}
        {danger ? "Mivo wants to run something risky" : "Mivo wants to run this"}
      </h3>
      <p className={styles.note}>{approvalNote(request)}</p>
      <CallBlock call={callDisplay({ ...request })} tellsMore />
      {request.diff && (
        <ScrollBox as="pre" className={outputStyles.call} label="Changes" tellsMore>
          <DiffText text={visibleDiff(request.diff)} />
        </ScrollBox>
      )}
      {visibleTexts(request.texts).map(({ name, text }) => (
        <figure key={name} className={styles.text}>
          <figcaption>{neutraliseLabel(name)}</figcaption>
          <ScrollBox as="pre" className={outputStyles.call} label={neutraliseLabel(name)} tellsMore>
            {text}
          </ScrollBox>
        </figure>
      ))}
      {reason && (
        <p className={styles.reason}>
          {reason}
          {request.allowlistAction && onOpenAllowlist && (
            <>
              {" "}
              <LinkButton onClick={onOpenAllowlist}>allowlist</LinkButton>
            </>
          )}
        </p>
      )}
      {cost === "heavy" && (
        <p className={styles.reason}>
          This one can take a while — it runs a build, a dev server, or a coding agent.
        </p>
      )}
      <div className={styles.buttons}>
        <Button
          ref={run}
          data-run
          kind={danger ? "danger" : "primary"}
          onClick={() => resolve((api) => api.approve(id, false))}
        >
          {hookId ? "Run once" : "Run"}
        </Button>
        {!danger && curatable !== false && (
          <Button onClick={() => resolve((api) => api.approve(id, true))}>{always}</Button>
        )}
        <Button
          title="Don't run this — say what's wrong with it and ask the model to fix it"
          aria-expanded={aspects !== null}
          onClick={toggleAspects}
        >
          Report & fix
        </Button>
        <Button onClick={() => resolve((api) => api.deny(id))}>Deny</Button>
      </div>
      {aspects && (
        <fieldset className={styles.aspects} data-side={aspects}>
          <legend>What’s wrong with this call?</legend>
          {reportAspects.map((aspect) => (
            <Button
              key={aspect.id}
              title={aspect.hint}
              onClick={() => resolve((api) => api.report(id, aspect.id))}
            >
              {aspect.label}
            </Button>
          ))}
        </fieldset>
      )}
    </article>
  );
}

/** Brings the first card into view and its Run button under the keyboard. */
export function revealDecisionCard(card: HTMLElement | null): boolean {
  if (!card) return false;
  const isCalm = matchMedia("(prefers-reduced-motion: reduce)").matches;
  card.scrollIntoView({ behavior: isCalm ? "instant" : "smooth", block: "center" });
  card.querySelector<HTMLElement>("[data-run]")?.focus({ preventScroll: true });
  return true;
}

function isLetter({ key, ctrlKey, metaKey, altKey }: KeyboardEvent): boolean {
  return key.length === 1 && key !== " " && !ctrlKey && !metaKey && !altKey;
}

/** No part of the page has the keyboard, or only a composer in which nothing stands. */
function isNobodys(element: Element | null): boolean {
  return element === null || element === document.body || isEmptyTextBox(element);
}

function isEmptyTextBox(element: Element | null): element is HTMLTextAreaElement {
  return element instanceof HTMLTextAreaElement && element.value === "";
}
