import { createContext, useContext, useEffect, useRef } from "react";

/** Leads from a call in the conversation to the same call in the trajectory, and back. */
export interface CallLinks {
  /** The call that is to be brought into view; empty for none. */
  target: string;
  /** It is in view now. */
  onReached(): void;
  /** Shows a call on the other side. */
  open(callId: string): void;
}

const CallLinksContext = createContext<CallLinks>({ target: "", onReached: () => {}, open: () => {} });
export const CallLinksProvider = CallLinksContext.Provider;
export const useCallLinks = () => useContext(CallLinksContext);

/** For the element of a call: it comes into view once it is asked for. */
export function useCallInView<Element extends HTMLElement>(callId: string) {
  const { target, onReached } = useCallLinks();
  const element = useRef<Element>(null);
  useEffect(() => {
    if (!callId || target !== callId || !element.current) return;
    element.current.scrollIntoView({ block: "center" });
    element.current.focus({ preventScroll: true });
    onReached();
  }, [callId, target, onReached]);
  return element;
}
