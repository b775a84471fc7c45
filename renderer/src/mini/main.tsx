import { mountPage } from "../../shared/shell/pageShell.tsx";
import { MiniWindow } from "./MiniWindow.tsx";

mountPage("mini", MiniWindow);
