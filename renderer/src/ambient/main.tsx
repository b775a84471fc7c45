/*
 * Mounts the ambient suggestions as the page named "ambient".
 */
import { mountPage } from "../../shared/shell/pageShell.tsx";
import { AmbientOverlay } from "./AmbientOverlay.tsx";

mountPage("ambient", AmbientOverlay);
