/** Windows, and what the desktop does for a page. */

import type { PagePoint } from "../pageRecords.ts";
import { event, request } from "./pageOperation.ts";

export const windowRequests = {
  windowIsMaximized: request<[], boolean>(),
  openExternal: request<[url: string], unknown>(),
};

export const windowMessages = {
  windowMinimize: request<[], void>(),
  windowMaximizeToggle: request<[], void>(),
  windowClose: request<[], void>(),
  popupAppMenu: request<[position?: Partial<PagePoint>], void>(),
  /** Whether a field waits for the keys of a shortcut. */
  recordShortcut: request<[isRecording: boolean], void>(),
};

export const windowEvents = {
  windowMaximized: event<boolean>("chat"),
};
