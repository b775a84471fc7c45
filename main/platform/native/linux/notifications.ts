/** Notices by the desktop's own service: they need no window, and a click is heard. */
import type { MessageBus } from "dbus-native";
import type { NativeNotify } from "../../nativeDesktop.ts";
import { answerTimeoutMs, hearSignals } from "./sessionBus.ts";

const service = {
  destination: "org.freedesktop.Notifications",
  path: "/org/freedesktop/Notifications",
  interface: "org.freedesktop.Notifications",
};

/** Fails where nobody shows notices. */
export async function openNotifications(bus: MessageBus, name: string): Promise<NativeNotify> {
  const clicks = new Map<unknown, () => void>();
  const call = <T>(member: string, signature?: string, body?: unknown[]) =>
    bus.invoke<T>({ ...service, member, signature, body }, { timeout: answerTimeoutMs });
  const hasMarkup = (await call<string[]>("GetCapabilities")).includes("body-markup");
  await hearSignals(bus, { interface: service.interface }, ({ member, body: [id] }) => {
    const click = clicks.get(id);
    // Most services close a notice that was clicked, but not all.
    if (member === "ActionInvoked" || member === "NotificationClosed") clicks.delete(id);
    if (member === "ActionInvoked") click?.();
  });
  return async ({ title, body }, onClick) => {
    const text = hasMarkup ? escapeMarkup(body) : body;
    const whenClicked = ["default", "Open"];
    const id = await call("Notify", "susssasa{sv}i", [name, 0, "", title, text, whenClicked, [], -1]);
    clicks.set(id, onClick);
  };
}

function escapeMarkup(text: string): string {
  return text.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll(">", "&gt;");
}
