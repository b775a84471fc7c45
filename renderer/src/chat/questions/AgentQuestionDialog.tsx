/*
 * Shows the open question job from the store as a modal dialog, and nothing while there is none.
 * The choices live in the dialog's own state until all questions are answered, then go out
 * together through submitAgentAnswer. The dialog disappears when the store's job becomes null,
 * whether by a taken answer, a close button or news about the job. Its key is the request id, so a
 * new request starts with empty choices.
 */
import { useId, useState } from "react";
import type { QuestionAnswers } from "../../../../common/jobs/agentQuestion.ts";
import { Button, IconButton } from "../../../shared/controls/controls.tsx";
import { X } from "../../../shared/controls/icons.ts";
import { useCloseOnEscape, useModalDialog } from "../../../shared/controls/popUps.ts";
import { useStore } from "../../../shared/state/store.ts";
import styles from "./AgentQuestionDialog.module.css";
import { type AgentQuestions, type AskingJob, chooseOption } from "./agentQuestions.ts";

/** Asks the user what a delegated agent wants to know. */
export function AgentQuestionDialog({ questions }: { questions: AgentQuestions }) {
  const job = useStore(questions.store, (state) => state.questionJob);
  // An agent may ask something new meanwhile, which the choices made so far don't answer.
  return job && <Dialog key={job.questionRequest.requestId} job={job} questions={questions} />;
}

/** A long answer is lost too easily by a key or a press beside the dialog. */
const stayOpen = () => {};

function Dialog({
  job,
  questions: { submitAgentAnswer, close },
}: {
  job: AskingJob;
  questions: AgentQuestions;
}) {
  const dialog = useModalDialog();
  const heading = useId();
  // Keyed by the question's text, which is also the shape that is sent. A question that hasn't
  // been touched has no entry.
  const [answers, setAnswers] = useState<QuestionAnswers["answers"]>({});
  const [state, setState] = useState<"choosing" | "sending" | "failed">("choosing");
  const { questions } = job.questionRequest;
  // The length serves both kinds of answer: "Two" has 3 and ["One"] has 1, while an emptied list
  // and a missing entry count as 0 and keep the button disabled.
  const isComplete = questions.every(({ question }) => (answers[question]?.length ?? 0) > 0);
  useCloseOnEscape(true, stayOpen);

  async function send() {
    // Disables the button, so that a second press can't send the same answers twice.
    setState("sending");
    try {
      // A taken answer has already closed the dialog through the store. False means that the agent
      // didn't take it, and trying again wouldn't help, so the dialog closes here too.
      if (!(await submitAgentAnswer(answers))) close();
    } catch {
      // Reached only when sending throws. The choices are kept and the button works again.
      setState("failed");
    }
  }

  return (
    <dialog
      ref={dialog}
      className={styles.dialog}
      aria-labelledby={heading}
      onCancel={(event) => event.preventDefault()}
      // A browser closes a dialog on the second Escape, whatever was said to the first.
      onKeyDown={(event) => event.key === "Escape" && event.preventDefault()}
    >
      <header>
        <h2 id={heading}>{job.label}</h2>
        <IconButton label="Close" onClick={close}>
          <X size={16} />
        </IconButton>
        <p>The delegated agent is waiting for your answer.</p>
      </header>
      {questions.map(({ question, options, multiSelect }) => (
        <fieldset key={question}>
          <legend>{question}</legend>
          {options.map(({ label, description }) => (
            <button
              key={label}
              type="button"
              aria-pressed={[answers[question]].flat().includes(label)}
              onClick={() =>
                setAnswers({ ...answers, [question]: chooseOption(answers[question], label, multiSelect) })
              }
            >
              <strong>{label}</strong>
              <span>{description}</span>
            </button>
          ))}
        </fieldset>
      ))}
      <footer>
        {state === "failed" && <p role="alert">The answer couldn't be sent. Try again.</p>}
        <Button onClick={close}>Cancel</Button>
        <Button kind="primary" disabled={!isComplete || state === "sending"} onClick={() => void send()}>
          {state === "sending" ? "Sending…" : "Answer agent"}
        </Button>
      </footer>
    </dialog>
  );
}
