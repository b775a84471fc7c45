import { mountPage } from "../../pageShell.tsx";
import { ChatPage } from "./ChatPage.tsx";

mountPage("chat", ChatPage);
