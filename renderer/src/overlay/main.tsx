/*
 * Mounts the capture prompt as the page named "overlay".
 */
import { mountPage } from "../../shared/shell/pageShell.tsx";
import { OverlayPrompt } from "./OverlayPrompt.tsx";

mountPage("overlay", OverlayPrompt);
