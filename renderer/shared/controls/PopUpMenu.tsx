/** A menu over the page. A choice, a click elsewhere and Escape close it; the arrow keys walk through it. */

import {
  type CSSProperties,
  createContext,
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
  useContext,
  useEffect,
  useLayoutEffect,
  useRef,
} from "react";
import { clamp } from "../../../common/records.ts";
import { Check } from "./icons.ts";
import styles from "./PopUpMenu.module.css";
import { returnFocus, useCloseOnEscape } from "./popUps.ts";

/**
 * Hands the menu's `onClose` down to its items. Outside a menu it does nothing, so an item there
 * still makes its choice.
 */
const CloseMenu = createContext<() => void>(() => {});

export interface MenuPoint {
  x: number;
  y: number;
}

/**
 * The menu keeps no open state: it is open while it is rendered, and `onClose` has to make the
 * caller take it away.
 */
export interface PopUpMenuProps {
  label: string;
  /** The corner from which it opens, or a place of its own. */
  at: MenuPoint | CSSProperties;
  onClose: () => void;
  children: ReactNode;
}

export function PopUpMenu({ label, at, onClose, children }: PopUpMenuProps) {
  const menu = useRef<HTMLDivElement>(null);
  useCloseOnEscape(true, onClose);
  // biome-ignore lint/correctness/useExhaustiveDependencies: it stays where it was opened
  useLayoutEffect(() => {
    // Its size is known only once it is in the page; a layout effect moves it before the browser
    // paints.
    if (menu.current && isPoint(at)) placeAt(menu.current, at);
  }, []);
  useEffect(() => {
    // Read before the focus moves below, or it would be an item of this menu.
    const before = document.activeElement;
    const chosen = menu.current?.querySelector<HTMLElement>("[aria-checked=true]:not(:disabled)");
    (chosen ?? items(menu.current)[0])?.focus();
    return () => returnFocus(before);
  }, []);

  // Arrow keys wrap around: with three items, up from the first gives (0 - 1 + 3) % 3 = 2, the
  // last. Tab closes the menu instead of moving on, and other keys keep their usual effect.
  function onKeyDown(event: KeyboardEvent) {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (!step && event.key !== "Tab") return;
    event.preventDefault();
    if (!step) return onClose();
    const all = items(menu.current);
    const here = all.indexOf(document.activeElement as HTMLElement);
    all[(here + step + all.length) % all.length]?.focus();
  }

  // A right click beside the menu only closes it; neither the browser's own menu nor a handler
  // further up gets the event.
  function onOtherMenu(event: MouseEvent) {
    event.preventDefault();
    event.stopPropagation();
    onClose();
  }

  return (
    <>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: a click anywhere else closes the menu; Escape does it by key */}
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: see above */}
      <div className={styles.shield} onClick={onClose} onContextMenu={onOtherMenu} />
      <div
        ref={menu}
        className={`${styles.menu} ${isPoint(at) ? styles.free : ""}`}
        role="menu"
        aria-label={label}
        tabIndex={-1}
        style={isPoint(at) ? undefined : at}
        onKeyDown={onKeyDown}
      >
        <CloseMenu value={onClose}>{children}</CloseMenu>
      </div>
    </>
  );
}

export interface MenuItemProps {
  icon?: ReactNode;
  keys?: string;
  note?: string;
  detail?: string;
  title?: string;
  disabled?: boolean;
  /** Of several, the one that holds. */
  checked?: boolean;
  onChoose: () => void;
  children: ReactNode;
}

export function MenuItem({
  icon,
  keys,
  note,
  detail,
  title,
  disabled,
  checked,
  onChoose,
  children,
}: MenuItemProps) {
  const closeMenu = useContext(CloseMenu);
  // False is not the same as undefined: it makes an unchecked radio item, which keeps an empty
  // place for the mark.
  const role =
    checked === undefined
      ? ({ role: "menuitem" } as const)
      : ({ role: "menuitemradio", "aria-checked": checked } as const);
  function choose() {
    // Closes first, so that what the choice opens comes after the menu's `onClose`.
    closeMenu();
    onChoose();
  }
  return (
    <button
      type="button"
      className={styles.item}
      title={title}
      disabled={disabled}
      onClick={choose}
      {...role}
    >
      {icon ?? (checked !== undefined && <i className={styles.mark}>{checked && <Check size={13} />}</i>)}
      <span className={styles.label}>{children}</span>
      {keys && <kbd>{keys}</kbd>}
      {note && <small className={styles.note}>{note}</small>}
      {detail && <small className={styles.detail}>{detail}</small>}
    </button>
  );
}

const isPoint = (at: PopUpMenuProps["at"]): at is MenuPoint => "x" in at && "y" in at;

/**
 * Read anew at each call and in the order of the page, without disabled items, which can't take
 * the focus.
 */
const items = (menu: HTMLElement | null) => [
  ...(menu?.querySelectorAll<HTMLElement>("button:not(:disabled)") ?? []),
];

/** Opens towards the side of the window that has room, and stays within it. */
function placeAt(menu: HTMLElement, { x, y }: MenuPoint): void {
  // The point and the window are in window pixels, the menu's sizes and style in its own zoomed
  // ones: sizes are multiplied by the zoom, and results divided. At zoom 1.25 a menu 200 high
  // takes 250; opened at y 700 in a window of 800 it goes upwards to 450, written as 360px.
  const { offsetWidth, offsetHeight, style, currentCSSZoom: zoom = 1 } = menu;
  const height = offsetHeight * zoom;
  const top = y > innerHeight / 2 ? y - height : y;
  style.left = `${within(x, innerWidth - offsetWidth * zoom) / zoom}px`;
  style.top = `${within(top, innerHeight - height) / zoom}px`;
}

const edgePx = 4;

/**
 * `most` is the furthest start at which the menu still fits, before the gap at the edge is taken
 * off.
 */
function within(wanted: number, most: number): number {
  return clamp(wanted, edgePx, most - edgePx);
}
