/** Questions to the portals of a desktop, which may ask the user before they answer. */
import { randomUUID } from "node:crypto";
import type { MessageBus } from "dbus-native";
import { DesktopRefusal } from "../../desktopRefusal.ts";
import type { Unsubscribe } from "../../desktopShell.ts";
import { answerTimeoutMs, hearSignals } from "./sessionBus.ts";

export const portalService = {
  destination: "org.freedesktop.portal.Desktop",
  path: "/org/freedesktop/portal/desktop",
};
/** One that forgot about the question would be waited for in vain. */
const maxAskMs = 120_000;

export type PortalOptions = [key: string, value: [type: string, value: unknown]][];

export interface PortalRequest {
  /** The portal's name. */
  interface: string;
  member: string;
  /** Of the body, with the options at its end. */
  signature: string;
  body?: unknown[];
  options?: PortalOptions;
}

/**
 * A portal answers by a signal, on a path that the caller knows before, so that it can't miss it. Fails with a
 * `DesktopRefusal` when the answer is no.
 */
export async function askPortal(
  bus: MessageBus,
  { body = [], options = [], ...request }: PortalRequest,
): Promise<Record<string, unknown>> {
  const token = `mivo${randomUUID().replaceAll("-", "")}`;
  const caller = (bus.name ?? "").slice(1).replaceAll(".", "_");
  const path = `${portalService.path}/request/${caller}/${token}`;
  let end: Unsubscribe = () => {};
  let limit: NodeJS.Timeout | undefined;
  const answer = new Promise<Record<string, unknown>>((resolve, reject) => {
    limit = setTimeout(() => reject(new Error("The desktop didn't answer.")), maxAskMs).unref();
    const hearing = hearSignals(bus, { path, member: "Response" }, ({ body: [code, results] }) => {
      if (code === 0) resolve(results as Record<string, unknown>);
      else reject(new DesktopRefusal());
    });
    hearing
      .then(async (endHearing) => {
        end = endHearing;
        const all = [...body, [["handle_token", ["s", token]], ...options]];
        await bus.invoke({ ...portalService, ...request, body: all }, { timeout: answerTimeoutMs });
      }, reject)
      .catch(reject);
  });
  return answer.finally(() => {
    clearTimeout(limit);
    end();
  });
}
