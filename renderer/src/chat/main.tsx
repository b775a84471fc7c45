import { mountPage } from "../../pageShell.tsx";
import { ChatApp } from "./ChatApp.tsx";

mountPage("chat", ChatApp);
