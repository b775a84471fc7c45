import { createContext, useContext, useEffect, useRef } from "react";

/** Leads from a call in the conversation to the same call in the trajectory, and back. */
export interface CallLinks {
  /** The call that is to be brought into view; empty for none. */
  trajectoryTargetCallId: string;
  /** It is in view now. */
  onFocusedCall(): void;
  /** Shows a call on the other side. */
  open(callId: string): void;
}

const CallLinksContext = createContext<CallLinks>({
  trajectoryTargetCallId: "",
  onFocusedCall: () => {},
  open: () => {},
});
export const CallLinksProvider = CallLinksContext.Provider;
export const useCallLinks = () => useContext(CallLinksContext);

/** For the element of a call: it comes into view once it is asked for. */
export function useCallInView<Element extends HTMLElement>(callId: string) {
  const { trajectoryTargetCallId, onFocusedCall } = useCallLinks();
  return useInView<Element>(callId !== "" && trajectoryTargetCallId === callId, onFocusedCall);
}

export function useInView<Element extends HTMLElement>(isWanted: boolean, onReached: () => void) {
  const element = useRef<Element>(null);
  useEffect(() => {
    if (!isWanted || !element.current) return;
    // At once: what is drawn on a smooth way there would move its end.
    element.current.scrollIntoView({ block: "center" });
    element.current.focus({ preventScroll: true });
    onReached();
  }, [isWanted, onReached]);
  return element;
}
