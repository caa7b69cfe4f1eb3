/*
 * Feeds wakeKindOf a payload for each place it looks in, and pins that the earliest place with a
 * text wins over later ones.
 */
import { expect, test } from "vitest";
import { wakeKindOf } from "./backgroundReconnect";

test.each([
  [{}, undefined],
  [{ kind: "message", body: { kind: "wakeup" } }, "message"],
  [{ kind: 7, notification: { data: { kind: "wakeup" } } }, "wakeup"],
  [{ notification: { request: { content: { data: { kind: "call_wakeup" } } } } }, "call_wakeup"],
  [{ notification: null, body: { kind: "wakeup" } }, "wakeup"],
])("%j asks for %s", (data, kind) => {
  expect(wakeKindOf(data)).toBe(kind);
});
