/*
 * Changes one sound record in one respect at a time and checks whether toMessage repairs it or
 * gives null.
 */
import { expect, test, vi } from "vitest";
import { toMessage } from "./fromRecords";

const NOW = 1_700_000_000_000;
// Dates to come and expiry are judged against the clock, so it is set to a known time.
vi.setSystemTime(NOW);
const RECORD = { id: "1", chatId: "ben", direction: "in", createdAt: 1, body: "hello" };

// An expected null means that the message is dropped; otherwise just the listed fields are
// compared.
test.each([
  ["a text", {}, { body: "hello", type: "text" }],
  ["a lost attachment", { attachment: true }, { body: "hello\n(lost)", type: "text" }],
  ["a date beyond all", { createdAt: 2 ** 60 }, null],
  ["a date to come", { createdAt: NOW + 1 }, { createdAt: NOW }],
  ["an end that can't be read", { expiresAt: "soon" }, null],
  [
    "reactions of nobody",
    { reactions: { "👍": null, "👎": ["a"] } },
    { reactions: { "👎": ["a"] } },
  ],
  ["a direction of its own", { direction: "up" }, null],
  ["what has expired", { expiresAt: 2 }, null],
  ["a text that has yet to leave", { expiresAt: null, lifetimeMs: 5 }, { lifetimeMs: 5 }],
])("a file with %s", (_, change, expected) => {
  const message = toMessage({ ...RECORD, ...change }, "(lost)");
  if (expected) expect(message).toMatchObject(expected);
  else expect(message).toBeNull();
});

test("a text keeps the relay's time though the phone of before was an hour behind", () => {
  const sentAt = NOW - 1_000;
  // The backup's time, 3 600 000 ms back, caps createdAt but not sentAt, which is held against the
  // relay's clock.
  const message = toMessage({ ...RECORD, sentAt }, "(lost)", NOW - 3_600_000);
  expect(message).toMatchObject({ sentAt });
});
