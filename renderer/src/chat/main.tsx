import { mountPage } from "../../shared/pageShell.tsx";
import { ChatApp } from "./ChatApp.tsx";

mountPage("chat", ChatApp);
