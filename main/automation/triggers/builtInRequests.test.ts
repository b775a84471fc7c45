/*
 * Checks how the investigation prompt ends for blank details, for details with spaces around them,
 * and for details one character too long.
 */
import { expect, test } from "vitest";
import { investigateRequest } from "./builtInRequests.ts";

test.each([
  [" ", /\n\nNo incident description was supplied\./],
  [" Checkout is down ", /\n\nIncident details from the user:\nCheckout is down$/],
  ["x".repeat(2001), /\nx{2000} … \(incident details truncated\)$/],
])("an investigation of %j says what is known", (details, expected) => {
  expect(investigateRequest(details).prompt).toMatch(expected);
});
