/*
 * Checks that parsing keeps known fields with fitting values and drops the rest.
 */
import { expect, test } from "vitest";
import { parseNotificationData } from "./data";

test("of what a push or a notification says, only what this app knows is taken", () => {
  const known = { type: "missed_call", kind: "wakeup", callId: "1", isVideo: true };
  // `constructor` and `toString` exist on every plain object, so a lookup that included inherited
  // names would find them.
  const unknown = { constructor: "x", toString: "x", other: "x", isGroup: "yes", groupId: 1 };
  expect(parseNotificationData({ ...known, ...unknown })).toEqual(known);
  expect(parseNotificationData({ type: "x", kind: "x" })).toEqual({});
  expect(parseNotificationData("x")).toEqual({});
});
