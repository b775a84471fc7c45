import { blinking } from "../../../shared/controls/blinking.ts";
import { TriangleAlert } from "../../../shared/controls/icons.ts";
import { type SessionStatus, sessionStatusWords } from "./sessionGroups.ts";

export interface SessionStatusDotProps {
  status: SessionStatus;
  /** The conversation beside it has a dot of its own. */
  isShown: boolean;
  /** What is read out is empty where there is nothing to tell. */
  words?: { title: string; spoken: string };
}

/** How the session of a row is doing. */
export function SessionStatusDot({
  status,
  isShown,
  words = sessionStatusWords[status],
}: SessionStatusDotProps) {
  const { title, spoken } = words;
  return (
    <i
      ref={status === "working" && !isShown ? blinking : null}
      data-status={status}
      title={title}
      {...(spoken ? { role: "img", "aria-label": spoken } : { "aria-hidden": true })}
    >
      {status === "blocked" && <TriangleAlert size={13} />}
    </i>
  );
}
