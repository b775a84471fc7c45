/*
 * Mounts the chat app through the shared page shell as the page "chat".
 */
import { mountPage } from "../../shared/shell/pageShell.tsx";
import { ChatApp } from "./ChatApp.tsx";

mountPage("chat", ChatApp);
