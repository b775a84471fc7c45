/** Lets the user say whether it was good to hear of an event. */
import type { EventAnswer } from "../../../../common/personalAgent.ts";
import { Button } from "../../../shared/controls/controls.tsx";
import styles from "./EventAnswers.module.css";

const labels = { engaged: "Useful", dismissed: "Not now" } as const satisfies Record<EventAnswer, string>;

export function EventAnswers({
  title,
  answer,
  onAnswer,
}: {
  /** Of the event, for those who only hear the buttons. */
  title: string;
  answer: EventAnswer | null | undefined;
  onAnswer(answer: EventAnswer): void;
}) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset would take the look of a form's.
    <div role="group" aria-label={title} className={styles.answers}>
      {(Object.keys(labels) as EventAnswer[]).map((choice) => (
        <Button key={choice} aria-pressed={answer === choice} onClick={() => onAnswer(choice)}>
          {labels[choice]}
        </Button>
      ))}
    </div>
  );
}
