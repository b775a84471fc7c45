/** A short label beside what the pointer rests on or the keyboard has reached. */
import { type ReactNode, useEffect, useRef, useState } from "react";
import { createPortal } from "react-dom";
import styles from "./Tooltip.module.css";

type Side = "bottom" | "top" | "right";

export interface TooltipProps {
  label: string;
  /**
   * Milliseconds the pointer has to rest on the anchor; zero or less shows the label at once.
   * Keyboard focus doesn't wait for it.
   */
  delay?: number;
  side?: Side;
  className?: string;
  children: ReactNode;
}

/**
 * The label is rendered into the body, so that no scrolling or clipping ancestor cuts it off. The
 * price is that its place must be measured from the anchor.
 */
export function Tooltip({ label, delay = 1000, side = "bottom", className = "", children }: TooltipProps) {
  const anchor = useRef<HTMLSpanElement>(null);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const [place, setPlace] = useState<{ left: number; top: number } | null>(null);

  const show = () => {
    if (anchor.current) setPlace(besides(anchor.current, side));
  };
  // Clearing the timer matters as much as clearing the place: a pointer that leaves early would
  // otherwise still bring up the label.
  const hide = () => {
    clearTimeout(timer.current);
    setPlace(null);
  };
  const isShown = place !== null;
  // Cancels a pending show when the component unmounts during the delay.
  useEffect(() => () => clearTimeout(timer.current), []);
  // Follows the anchor only while the label is up. Scroll events of inner elements don't bubble,
  // so the listener captures, and it must be removed with the same flag.
  useEffect(() => {
    if (!isShown) return;
    const follow = () => anchor.current && setPlace(besides(anchor.current, side));
    addEventListener("scroll", follow, true);
    return () => removeEventListener("scroll", follow, true);
  }, [isShown, side]);

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only looks on; what it holds is what is used.
    <span
      ref={anchor}
      className={`${styles.anchor} ${className}`}
      onPointerEnter={() => {
        if (delay <= 0) show();
        else timer.current = setTimeout(show, delay);
      }}
      onPointerLeave={hide}
      onFocus={({ target }) => target.matches(":focus-visible") && show()}
      onBlur={hide}
    >
      {children}
      {place &&
        createPortal(
          <span role="tooltip" className={styles.tooltip} data-side={side} style={place}>
            {label}
          </span>,
          document.body,
        )}
    </span>
  );
}

/**
 * Gives the middle of the chosen edge plus a gap, not the label's corner. A box with left 100,
 * width 40 and bottom 50 at zoom 2 gives 120 and 56, so left 60 and top 28. Dividing makes up for
 * the zoom that would scale the style again; without currentCSSZoom it counts as 1.
 */
function besides(anchor: HTMLElement, side: Side): { left: number; top: number } {
  const box = anchor.getBoundingClientRect();
  const zoom = anchor.currentCSSZoom ?? 1;
  const at = (x: number, y: number) => ({ left: x / zoom, top: y / zoom });
  if (side === "right") return at(box.right + 8, box.top + box.height / 2);
  return at(box.left + box.width / 2, side === "top" ? box.top - 6 : box.bottom + 6);
}
