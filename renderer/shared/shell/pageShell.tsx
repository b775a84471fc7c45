/** What every window page does: it mounts its component, and catches, reports and shows what breaks. */
import type { ComponentType } from "react";
import { createRoot } from "react-dom/client";
import "./tokens.css";
import { keepBrowserMenuToText } from "./browserMenu.ts";
import { followColorScheme } from "./colorScheme.ts";
import { pageFailure } from "./errorDetail.ts";
import { RenderErrorBoundary } from "./RenderErrorBoundary.tsx";
import { reportRenderError } from "./renderErrors.ts";
import { StartupErrorScreen } from "./StartupErrorScreen.ts";

export type Surface = "chat" | "mini" | "overlay" | "ambient" | "onboarding";

let mounted = false;
let failed = false;

addEventListener("error", (event) => reportStartupError(event.error ?? event.message));
addEventListener("unhandledrejection", (event) => reportStartupError(event.reason));

/** Called once by each page's script. */
export function mountPage(surface: Surface, Page: ComponentType): void {
  try {
    followColorScheme();
    keepBrowserMenuToText();
    const root = document.getElementById("root");
    if (!root) throw new Error(`Mivo could not find the #root element for the ${surface} window.`);
    createRoot(root).render(
      <RenderErrorBoundary surface={surface}>
        <Page />
      </RenderErrorBoundary>,
    );
    mounted = true;
  } catch (error) {
    reportStartupError(error);
  }
}

/** Only the first failure before the page stands is reported and shown. */
export function reportStartupError(failure: unknown): void {
  if (mounted || failed) return;
  failed = true;
  reportRenderError(failure, "bootstrap", "Renderer startup error");
  StartupErrorScreen(pageFailure(failure), document, () => location.reload());
}
