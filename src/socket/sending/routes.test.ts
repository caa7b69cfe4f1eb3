/*
 * Checks, as tables of facts and results, how the form and route of an envelope are chosen and
 * which payloads get a silent wake hint. The functions under test only compute, so no relay or
 * database is set up.
 */
import { expect, test } from "vitest";
import { silentWakeHintFor } from "./payload";
import { chooseForm, chooseRoute } from "./routes";

// Foreign and mailbox decide first, whatever else is true. After them a token counts only if the
// payload is neither a profile nor an opening.
test.each([
  // isForeign, isForMailbox, isProfile, hasToken, isOpening
  [true, false, false, false, true, "sealed"],
  [true, false, true, false, false, "sealed"],
  [false, true, true, true, false, "sealed"],
  [false, true, false, true, false, "sealed"],
  [false, true, false, false, true, "sealed"],
  [false, false, true, true, false, "box"],
  [false, false, false, true, false, "sealed_with_token"],
  [false, false, false, true, true, "box"],
  [false, false, false, false, false, "box"],
] as const)("foreign %s, mailbox %s, profile %s, token %s, opening %s: %s", (...facts) => {
  const [isForeign, isForMailbox, isProfile, hasToken, isOpening, form] = facts;
  expect(chooseForm({ isForeign, isForMailbox, isProfile, hasToken, isOpening })).toBe(form);
});

test.each([
  // isForeign, event, hasToken
  [true, "envelope:v2", false, "foreign_relay"],
  [false, "envelope:v2", false, "mailbox"],
  [false, "envelope:v2", true, "relay_socket"],
  [false, "envelope", false, "relay_socket"],
] as const)("foreign %s, %s, token %s: %s", (isForeign, event, hasToken, route) => {
  expect(chooseRoute({ isForeign, event, hasToken })).toBe(route);
});

// A group message is silent by the start of its body, here "[group:". What can't be parsed has no
// type, and so no hint.
test.each([
  ['{"type":"read_receipt","text":"[]"}', "silent"],
  ['{"type":"direct_msg","text":"hello"}', undefined],
  ['{"type":"group_msg","body":"[group:meta]{}"}', "silent"],
  ['{"type":"group_msg","body":"hello"}', undefined],
  ["no JSON", undefined],
])("the relay wakes nobody for %s: %s", (payload, hint) => {
  expect(silentWakeHintFor(payload)).toBe(hint);
});
