/*
 * Checks that a token refresher shares a running renewal and that invalidate keeps an outdated one
 * from touching the credentials, with the exchange faked and the hooks as spies whose calls are
 * counted.
 */
import { expect, test, vi } from "vitest";
import { createTokenRefresher, StaleManagementRefreshError } from "./managementRefresher.ts";

function refresherWith(exchange: () => Promise<string>) {
  const hooks = {
    // Stays the same throughout, so in these tests only invalidate can make a renewal outdated.
    currentRefreshToken: () => "mvr_1",
    exchange: vi.fn(exchange),
    accept: vi.fn(),
    // Counts each failure as refused credentials, so whether they are cleared depends on the
    // renewal being current.
    isInvalidCredentialError: () => true,
    clearInvalidCredentials: vi.fn(),
  };
  return { ...hooks, refresher: createTokenRefresher(hooks) };
}

test("all who need a new token at the same time share one renewal", async () => {
  const { refresher, exchange, accept } = refresherWith(async () => "mvm_2");
  expect(await Promise.all([refresher.refresh(), refresher.refresh()])).toEqual(["mvm_2", "mvm_2"]);
  expect(exchange).toHaveBeenCalledTimes(1);
  expect(accept).toHaveBeenCalledTimes(1);
  // The shared renewal has ended, so this call must start a second exchange.
  await refresher.refresh();
  expect(exchange).toHaveBeenCalledTimes(2);
});

test("a renewal from before a sign-in neither stores its token nor clears the new ones", async () => {
  const late = refresherWith(async () => "mvm_2");
  const renewal = late.refresher.refresh();
  late.refresher.invalidate();
  await expect(renewal).rejects.toThrow(StaleManagementRefreshError);
  expect(late.accept).not.toHaveBeenCalled();

  const refused = refresherWith(() => Promise.reject(new Error("refused")));
  const failing = refused.refresher.refresh();
  refused.refresher.invalidate();
  await expect(failing).rejects.toThrow("refused");
  expect(refused.clearInvalidCredentials).not.toHaveBeenCalled();
  // The same refusal without an invalidate in between does clear the credentials.
  await expect(refused.refresher.refresh()).rejects.toThrow("refused");
  expect(refused.clearInvalidCredentials).toHaveBeenCalledTimes(1);
});
