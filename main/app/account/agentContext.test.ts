/*
 * Feeds made-up console answers to the functions that pick credit, privacy choice and profile out
 * of them, without any request.
 */
import { expect, test } from "vitest";
import { accountProfileFromContext, creditBalanceFrom, privacyFromContext } from "./agentContext.ts";

test.each([
  [
    { balance: { creditBalanceCents: "1250", currency: "eur" } },
    { amount: 12.5, currency: "EUR", formatted: "€12.50" },
  ],
  [[{}, { creditBalanceCents: 123_456 }], { amount: 1234.56, currency: "USD", formatted: "$1,234.56" }],
  [
    { balance: { creditBalanceCents: 100, currency: "credits" } },
    { amount: 1, currency: "CREDITS", formatted: "CREDITS 1.00" },
  ],
  [{ balance: { creditBalanceCents: "" } }, null],
  [{}, null],
])("the credit in %j", (context, credit) => {
  // Cents may come as text or number: "1250" gives 12.5. An empty text gives null, not a balance
  // of zero.
  expect(creditBalanceFrom(context)).toEqual(credit);
});

test("the first choice about models that is there counts", () => {
  expect(privacyFromContext({ privacy: { improveModels: null, modelImprovement: false } })).toEqual({
    shareModelImprovement: false,
  });
  // "yes" is there first and so settles the matter, though it is no boolean; the true after it
  // isn't reached.
  expect(privacyFromContext({ improveModels: "yes", helpImproveModels: true })).toEqual({});
});

test("a profile needs a name, an e-mail address or a workspace", () => {
  expect(accountProfileFromContext({ name: " Ada ", workspace: { name: "Home" } })).toEqual({
    name: "Ada",
    workspace: "Home",
  });
  expect(accountProfileFromContext({ account: { orgName: "Home" } })).toBeNull();
});
