/** Yes/no questions that a page asks before it does what can't be taken back. */
import { useCallback } from "react";
import { createStore, type Store, useStore } from "../state/store.ts";
import { Button } from "./controls.tsx";
import { useCloseOnEscape, useModalDialog } from "./popUps.ts";
import styles from "./Question.module.css";

interface Question {
  text: string;
  answer(yes: boolean): void;
}

export interface Questions {
  /**
   * Holds one question at a time; null means that none is open and no dialog is drawn.
   */
  store: Store<{ question: Question | null }>;
  ask(text: string): Promise<boolean>;
}

export function createQuestions(): Questions {
  const store = createStore<{ question: Question | null }>({ question: null });
  return {
    store,
    ask(text) {
      // Whoever asked first and never heard an answer takes it for a no.
      store.get().question?.answer(false);
      // The promise never rejects: it waits until a button, Escape or a newer question calls
      // `answer`.
      return new Promise((resolve) => {
        const answer = (yes: boolean) => {
          // The dialog is taken away first. Code that awaits the answer goes on only after this
          // function has ended, so a further question that it asks isn't wiped by this line.
          store.set({ question: null });
          resolve(yes);
        };
        store.set({ question: { text, answer } });
      });
    },
  };
}

export function QuestionDialog({ questions }: { questions: Questions }) {
  const question = useStore(questions.store, (state) => state.question);
  // The key gives a question with another text a new dialog, which opens itself and takes the
  // keyboard afresh.
  return question && <Dialog key={question.text} {...question} />;
}

function Dialog({ text, answer }: Question) {
  const dialog = useModalDialog();
  // Stays the same function for one question, so the Escape listener isn't taken off and put back
  // at every drawing.
  const refuse = useCallback(() => answer(false), [answer]);
  useCloseOnEscape(true, refuse);
  return (
    <dialog ref={dialog} className={styles.question} aria-label="Question" onCancel={refuse}>
      <p>{text}</p>
      <footer>
        <Button onClick={refuse}>Cancel</Button>
        <Button kind="danger" onClick={() => answer(true)}>
          Yes
        </Button>
      </footer>
    </dialog>
  );
}
