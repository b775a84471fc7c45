/**
 * GNOME asks the user about pictures for a program that an entry among the applications has started only while that has
 * the focus, and refuses them at any other time. So it has to be asked before a picture is needed.
 */
import type { MessageBus } from "dbus-native";
import type { NativePictures } from "../../nativeDesktop.ts";
import { answerTimeoutMs } from "./sessionBus.ts";

export interface PictureConsentOptions {
  bus(): Promise<MessageBus>;
  /** The program's name on the desktop. */
  program: string;
  pictures: NativePictures;
}

/** Whether an entry has started the program, which the desktop sees by its group of processes. */
export function isStartedByEntry(processGroups: string): boolean {
  return /\/app-[^/]+\.(scope|service)$/m.test(processGroups);
}

/** To be called while one of the program's windows has the focus. Asks until the user has said something. */
export function createPictureConsent({ bus, program, pictures }: PictureConsentOptions) {
  let isAsking = false;

  async function isDecided(): Promise<boolean> {
    const store = "org.freedesktop.impl.portal.PermissionStore";
    const message = {
      destination: store,
      path: "/org/freedesktop/impl/portal/PermissionStore",
      interface: store,
      member: "Lookup",
      signature: "ss",
      body: ["screenshot", "screenshot"],
    };
    // Fails while nobody was asked about any program.
    const found = (await bus()).invoke(message, { timeout: answerTimeoutMs });
    const [decisions] = await found.catch(() => [{}]);
    return Object.hasOwn(decisions, program);
  }

  return async () => {
    if (isAsking) return;
    isAsking = true;
    try {
      if (!(await isDecided())) await pictures.screen();
    } catch {
      // Another program may have got the focus, or the user said no.
    } finally {
      isAsking = false;
    }
  };
}
