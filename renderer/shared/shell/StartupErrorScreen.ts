/** Shown when a page could not start: plain elements, because style sheet and framework may be what is missing. */
import type { PageFailure } from "./errorDetail.ts";

export function StartupErrorScreen(failure: PageFailure, page: Document, reload: () => void): void {
  // Drawing may fail too, and this runs as the last resort, so an error must not escape from here.
  try {
    const panel = page.createElement("div");
    panel.id = "bootstrap-error";
    panel.setAttribute("role", "alert");
    // Layout and colors stand in the element itself, since no class can be relied on.
    panel.style.cssText =
      "position:fixed;inset:0;padding:40px;display:flex;flex-direction:column;gap:14px;align-items:flex-start;" +
      "justify-content:center;background:#17191d;color:#e9ebef;font:14px/1.5 system-ui,sans-serif";
    const part = (tag: string, text: string, style: string) => {
      const element = page.createElement(tag);
      // Set as text, so that markup within a failure's message is displayed and not run.
      element.textContent = text;
      element.style.cssText = style;
      panel.append(element);
      return element;
    };
    part("h1", failure.title, "font-size:22px;margin:0");
    part("p", failure.message, "margin:0;opacity:.8");
    part(
      "pre",
      failure.detail,
      "margin:0;padding:12px;max-width:100%;max-height:30vh;overflow:auto;white-space:pre-wrap;" +
        "font:12px/1.5 ui-monospace,monospace;background:#272b31;border-radius:6px",
    );
    // `part` hands back what it appended, so the button can still get its id and its listener.
    const button = part(
      "button",
      "Reload this window",
      "font:inherit;padding:8px 16px;border:0;border-radius:6px;background:#8ea5ff;color:#10131f",
    );
    button.id = "bootstrap-error-reload";
    button.addEventListener("click", reload);
    // The panel is put in when it is complete: if a step before this throws, the page keeps what
    // it had. Without a root element, which may be the very failure, the body takes it.
    (page.getElementById("root") ?? page.body).replaceChildren(panel);
  } catch {
    // There is nothing left to draw on.
  }
}
