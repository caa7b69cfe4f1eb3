import { expect, test } from "vitest";
import { silentWakeHintFor } from "./payload";
import { chooseForm, chooseRoute } from "./routes";

test.each([
  // isForeign, isProfile, hasMailbox, hasToken, isOpening
  [true, false, false, false, true, "sealed"],
  [true, true, false, false, false, "sealed"],
  [false, true, true, true, false, "box"],
  [false, false, true, true, false, "sealed"],
  [false, false, true, false, true, "sealed"],
  [false, false, false, true, false, "sealed_with_token"],
  [false, false, false, true, true, "box"],
  [false, false, false, false, false, "box"],
] as const)("foreign %s, profile %s, mailbox %s, token %s, opening %s: %s", (...facts) => {
  const [isForeign, isProfile, hasMailbox, hasToken, isOpening, form] = facts;
  expect(chooseForm({ isForeign, isProfile, hasMailbox, hasToken, isOpening })).toBe(form);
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

test.each([
  ['{"type":"read_receipt","text":"[]"}', "silent"],
  ['{"type":"direct_msg","text":"hello"}', undefined],
  ['{"type":"group_msg","body":"[group:meta]{}"}', "silent"],
  ['{"type":"group_msg","body":"hello"}', undefined],
  ["no JSON", undefined],
])("the relay wakes nobody for %s: %s", (payload, hint) => {
  expect(silentWakeHintFor(payload)).toBe(hint);
});
