/** Menus, message boxes and path choices that the browser host draws over a page, apart from the page's own DOM. */

import type { MenuEntry, Overlay } from "../../../common/pages/hostMessages.ts";
import { clamp } from "../../../common/records.ts";

type Finish = (answer: unknown) => void;

/** Where the pointer was last: the browser tells it only with events. */
const pointer = { x: 8, y: 8 };
addEventListener(
  "pointermove",
  ({ clientX, clientY }) => Object.assign(pointer, { x: clientX, y: clientY }),
  { capture: true, passive: true },
);

/** Shows an overlay until the user answers it; null stands for giving up. */
export function showOverlay(overlay: Overlay): Promise<unknown> {
  return new Promise((resolve) => {
    const focused = document.activeElement;
    const host = document.createElement("div");
    const root = host.attachShadow({ mode: "closed" });
    // It takes the focus when the user clicks beside what it shows, so that it hears the keys all the same.
    const backdrop = element("dialog", { tabIndex: -1, className: overlay.type === "menu" ? "" : "dim" });
    const gone = new AbortController();
    const finish: Finish = (answer) => {
      gone.abort();
      host.remove();
      if (focused instanceof HTMLElement) focused.focus();
      resolve(answer);
    };
    const giveUp = () => finish(overlay.type === "message" ? overlay.cancelButton : null);
    backdrop.addEventListener("mousedown", (event) => {
      if (event.target === backdrop && overlay.type === "menu") finish(null);
    });
    // Escape closes a dialog of the browser.
    backdrop.addEventListener("close", giveUp);
    if (overlay.type === "message" && overlay.quiet) dropHastyPresses(backdrop, gone.signal);
    // Keys belong to the overlay while it stands.
    host.addEventListener("keydown", (event) => event.stopPropagation());
    backdrop.append(draw(overlay, finish));
    root.append(element("style", { textContent: styles }), backdrop);
    document.documentElement.append(host);
    backdrop.showModal();
  });
}

/** How long a question must have stood before the user until a press counts as an answer to it. */
const settleMs = 1000;

/**
 * Drops presses that were meant for something else. Keys also need a window that has had the keyboard that long, and
 * wait anew with each one that comes too early: whoever writes goes on writing for a while.
 */
function dropHastyPresses(question: HTMLElement, signal: AbortSignal): void {
  const shownAt = performance.now();
  let keysSince = document.hasFocus() ? shownAt : Number.POSITIVE_INFINITY;
  addEventListener("focus", () => (keysSince = performance.now()), { signal });
  addEventListener("blur", () => (keysSince = Number.POSITIVE_INFINITY), { signal });
  const drop = (event: Event) => {
    event.preventDefault();
    event.stopPropagation();
  };
  question.addEventListener(
    "keydown",
    (event) => {
      const isHasty = !(event.timeStamp - keysSince >= settleMs);
      if (isHasty) keysSince = event.timeStamp;
      if (isHasty || event.repeat) drop(event);
    },
    { capture: true },
  );
  question.addEventListener(
    "click",
    (event) => {
      // Keys count as clicks without a number.
      const isMeant = event.detail === 0 || (event.detail === 1 && event.timeStamp - shownAt >= settleMs);
      if (!isMeant) drop(event);
    },
    { capture: true },
  );
}

function draw(overlay: Overlay, finish: Finish): HTMLElement {
  switch (overlay.type) {
    case "menu":
      return drawMenu(overlay, finish);
    case "message":
      return drawMessage(overlay, finish);
    case "path":
      return drawPath(overlay, finish);
  }
}

function drawMenu(
  { x = pointer.x, y = pointer.y, entries }: Extract<Overlay, { type: "menu" }>,
  finish: Finish,
): HTMLElement {
  const menu = element("div", { className: "box menu", role: "menu" });
  menu.append(...entries.flatMap((entry) => menuRows(entry, finish)));
  const first = menu.querySelector<HTMLButtonElement>("button:not(:disabled)");
  if (first) first.autofocus = true;
  stepByArrows(menu);
  requestAnimationFrame(() => {
    const { offsetWidth, offsetHeight, style, currentCSSZoom: zoom = 1 } = menu;
    style.left = `${clamp(x / zoom, 4, innerWidth / zoom - offsetWidth - 4)}px`;
    style.top = `${clamp(y / zoom, 4, innerHeight / zoom - offsetHeight - 4)}px`;
  });
  return menu;
}

function stepByArrows(list: HTMLElement): void {
  list.addEventListener("keydown", (event) => {
    const buttons = [...list.querySelectorAll<HTMLButtonElement>("button:not(:disabled)")];
    const at = buttons.indexOf(event.composedPath()[0] as HTMLButtonElement);
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (!step) return;
    event.preventDefault();
    buttons[(at + step + buttons.length) % buttons.length]?.focus();
  });
}

/** Submenus stand open below their name: one level is all there is. */
function menuRows(entry: MenuEntry, finish: Finish): HTMLElement[] {
  if (entry.type === "separator") return [element("hr", {})];
  if (entry.type === "submenu") {
    const rows = entry.entries.flatMap((inner) => menuRows(inner, finish));
    return [element("div", { className: "heading", textContent: entry.label }), ...rows];
  }
  const item = element("button", {
    disabled: !entry.enabled,
    role: "menuitem",
    onclick: () => finish(entry.path),
  });
  item.append(element("span", { textContent: entry.label }), element("kbd", { textContent: entry.keys }));
  return [item];
}

function drawMessage(
  { title, message, detail, buttons, defaultButton, cancelButton }: Extract<Overlay, { type: "message" }>,
  finish: Finish,
): HTMLElement {
  const box = element("div", { className: "box", role: "alertdialog", ariaLabel: title || message });
  const row = element("div", { className: "buttons" });
  const shown = buttons.map((label, index) =>
    element("button", {
      textContent: label,
      autofocus: index === defaultButton,
      className: index === defaultButton ? "primary" : "",
      onclick: () => finish(index),
    }),
  );
  // As in all dialogs: first the way out, last what most will choose.
  const place = (index: number) => (index === cancelButton ? 0 : index === defaultButton ? 2 : 1);
  row.append(...shown.toSorted((a, b) => place(shown.indexOf(a)) - place(shown.indexOf(b))));
  if (title) box.append(element("h1", { textContent: title }));
  box.append(element("p", { textContent: message }));
  if (detail) box.append(element("p", { className: "detail", textContent: detail }));
  box.append(row);
  return box;
}

/** The answer is what the fields hold; `isLook` asks to see a folder before anything is chosen. */
function drawPath(path: Extract<Overlay, { type: "path" }>, finish: Finish): HTMLElement {
  const box = element("form", { className: "box", role: "dialog", ariaLabel: path.title });
  const field = (value: string, ariaLabel: string) => {
    const input = element("input", { value, ariaLabel, spellcheck: false, required: true });
    // A browser announces what the user writes, but not what a script of the page writes into the focused field.
    let isAnnounced = false;
    input.onbeforeinput = () => {
      isAnnounced = true;
    };
    input.oninput = () => {
      if (!isAnnounced) finish(null);
      isAnnounced = false;
    };
    return input;
  };
  const folder = field(path.folder, "Folder");
  const file = path.fileName === undefined ? null : field(path.fileName, "File name");
  (file ?? folder).autofocus = true;
  const answer = (chosen: string, isLook: boolean) =>
    finish({ folder: chosen, isLook, ...(file && { fileName: file.value }) });
  const button = (textContent: string, onclick: () => void) =>
    element("button", { type: "button", textContent, onclick });
  const up = button("↑", () => answer(path.parent, true));
  Object.assign(up, { className: "up", ariaLabel: "The folder above", disabled: !path.parent });
  const where = element("div", { className: "where" });
  where.append(up, folder);
  const list = element("div", { className: "folders", role: "listbox", ariaLabel: "Folders" });
  // What is clicked or reached by the arrows is chosen; what is clicked twice or entered is looked into.
  const rows = path.folders.map((name) => {
    const place = joined(path.folder, name);
    const row = element("button", { type: "button", role: "option", textContent: name });
    row.onfocus = () => {
      for (const other of rows) other.ariaSelected = String(other === row);
      folder.value = place;
    };
    row.ondblclick = () => answer(place, true);
    row.onkeydown = ({ key }) => {
      if (key === "Enter") answer(place, true);
    };
    return row;
  });
  list.append(...rows);
  stepByArrows(list);
  const newFolder = button("New folder", () => {
    const start = joined(path.folder, "");
    folder.value = `${start}New folder`;
    folder.focus();
    folder.setSelectionRange(start.length, folder.value.length);
  });
  newFolder.className = "aside";
  const buttons = element("div", { className: "buttons" });
  buttons.append(
    newFolder,
    button("Cancel", () => finish(null)),
    element("button", { className: "primary", textContent: path.confirm }),
  );
  box.onsubmit = (event) => {
    event.preventDefault();
    answer(folder.value, false);
  };
  box.append(element("h1", { textContent: path.title }), where, list, ...(file ? [file] : []), buttons);
  return box;
}

function joined(folder: string, name: string): string {
  const separator = folder.includes("\\") ? "\\" : "/";
  return folder.endsWith(separator) ? folder + name : folder + separator + name;
}

function element<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  properties: Partial<HTMLElementTagNameMap[Tag]>,
): HTMLElementTagNameMap[Tag] {
  return Object.assign(document.createElement(tag), properties);
}

const styles = `
:host { color-scheme: light dark; font: 13px/1.45 system-ui, sans-serif; }
dialog { width: 100%; height: 100%; max-width: none; max-height: none; padding: 0; border: 0; outline: 0;
  color: inherit; background: none; container-type: size; display: grid; grid-template: 100% / 100%; place-items: center; }
dialog::backdrop { background: none; }
dialog.dim { background: rgb(0 0 0 / .35); }
.box { color: light-dark(#1d2127, #e8eaed); background: light-dark(#fff, #26292e); border-radius: 10px;
  border: 1px solid light-dark(#d9dce1, #3b3f46); box-shadow: 0 12px 40px rgb(0 0 0 / .3); }
.menu { position: fixed; min-width: 220px; padding: 5px; max-height: calc(100% - 8px); overflow: auto; box-sizing: border-box; }
.menu button { display: flex; justify-content: space-between; gap: 24px; width: 100%; padding: 5px 10px; border-radius: 6px; }
.heading { padding: 7px 10px 3px; font-weight: 600; font-size: 12px; opacity: .65; }
kbd { font: inherit; opacity: .55; }
hr { border: 0; border-top: 1px solid light-dark(#e3e5e9, #3b3f46); margin: 5px 8px; }
button { font: inherit; color: inherit; background: none; border: 0; text-align: start; cursor: default; }
button:disabled { opacity: .4; }
button:focus-visible, input:focus-visible { outline: 2px solid light-dark(#3157d5, #8fabff); outline-offset: 1px; }
.menu button:hover:not(:disabled), .menu button:focus-visible, .folders button:hover { background: light-dark(#edf0f5, #353a42); outline: 0; }
.dim .box { width: min(440px, 100% - 32px); max-height: calc(100% - 32px); overflow: auto; padding: 18px 20px; box-sizing: border-box; display: grid; gap: 10px; }
h1 { font-size: 15px; margin: 0; }
p { margin: 0; white-space: pre-wrap; overflow-wrap: anywhere; }
.detail { opacity: .7; }
.buttons { display: flex; justify-content: flex-end; gap: 8px; margin-top: 6px; }
.buttons button { padding: 6px 14px; border-radius: 7px; background: light-dark(#edf0f5, #383c43); }
.buttons .aside { margin-inline-end: auto; }
.buttons .primary { color: #fff; background: #3157d5; }
input { font: inherit; color: inherit; padding: 6px 9px; border-radius: 7px; border: 1px solid light-dark(#c8ccd3, #4a4f57); background: light-dark(#fff, #1c1e22); }
.folders { height: min(260px, 40cqh); overflow: auto; border-radius: 7px; border: 1px solid light-dark(#e3e5e9, #3b3f46); padding: 4px; }
.folders button { display: block; width: 100%; padding: 4px 8px; border-radius: 5px; }
.folders [aria-selected=true] { color: #fff; background: #3157d5 !important; outline: 0; }
.where { display: grid; grid-template-columns: auto 1fr; gap: 6px; }
.up { padding: 0 10px; border-radius: 7px; background: light-dark(#edf0f5, #383c43); }
`;
