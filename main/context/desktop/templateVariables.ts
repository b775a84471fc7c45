/** What a trigger's prompt can name of the desktop, and how its text is put together. */
import type { DesktopContext } from "../../../common/sessions/desktopContext.ts";

export interface TemplateInputs {
  context: DesktopContext;
  clipboardText?: string;
}

/** Every value is a text; `input` and `screenshot` are filled in when the trigger is expanded. */
export function templateVariables({ context, clipboardText = "" }: TemplateInputs): Record<string, string> {
  const text = (value: unknown) => String(value ?? "");
  return {
    input: "",
    screenshot: "",
    clipboard: clipboardText,
    "activeApp.name": text(context.frontApp),
    "activeApp.windowTitle": text(context.windowTitle),
    "activeApp.installDir": text(context.installDir),
    "activeApp.cwd": text(context.appCwd),
    "activeApp.pid": text(context.pid),
  };
}

export function triggerPromptText({ prompt, context }: { prompt?: string; context?: unknown }): string {
  const lines = Array.isArray(context) ? context : [];
  return [prompt, ...lines].filter(Boolean).join("\n");
}

/** Without the gaps that empty placeholders leave. */
export function collapseBlanks(text: string): string {
  return text
    .replace(/[ \t]{2,}/g, " ")
    .replace(/[ \t]+\n/g, "\n")
    .trim();
}
