/*
 * Checks that an end function kept from an earlier `handle` can't remove the handler that has
 * since taken its channel.
 */
import { expect, test } from "vitest";
import { createChannels } from "./channels.ts";

test("ending a handler twice leaves the one alone that came after it", async () => {
  const channels = createChannels();
  const end = channels.handle("mivo:trending", () => "first");
  end();
  channels.handle("mivo:trending", () => "second");
  end();
  expect(await channels.answer({ windowId: 1 }, "mivo:trending", [])).toBe("second");
});
