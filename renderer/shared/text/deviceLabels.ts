/** How the user's other devices, and what they do here, are called on the pages. */
import type { DeviceDescriptor } from "../../../common/remote/remoteStatus.ts";
import { joinLabel } from "../../../common/text/labels.ts";

export function deviceLabel({ name, platform }: Pick<DeviceDescriptor, "name" | "platform">): string {
  return joinLabel([{ theirs: name }, { theirs: platform }]);
}

export function incomingTaskLabel(device: string): string {
  return joinLabel(
    [{ mivo: "A task from" }, { theirs: device }, { mivo: "is running on this computer" }],
    " ",
  );
}

/** Where the devices meet. */
export function relayHostLabel(relay: string, usual: string): string {
  const address = relay.trim() || usual.trim();
  if (!address) return "the Morvane relay";
  return (URL.canParse(address) && new URL(address).host) || address;
}
