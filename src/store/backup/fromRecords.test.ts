import { expect, test } from "vitest";
import { toMessage } from "./fromRecords";

const RECORD = { id: "1", chatId: "ben", direction: "in", createdAt: 1, body: "hello" };

test.each([
  ["a text", {}, { body: "hello", type: "text" }],
  ["a lost attachment", { attachment: true }, { body: "hello\n(lost)", type: "text" }],
  ["a picture at an address", { body: "[image:https://a.example/x]" }, { body: "(lost)" }],
  [
    "reactions of nobody",
    { reactions: { "👍": null, "👎": ["a"] } },
    { reactions: { "👎": ["a"] } },
  ],
  ["a direction of its own", { direction: "up" }, null],
  ["what has expired", { expiresAt: 2 }, null],
])("a file with %s", (_, change, expected) => {
  const message = toMessage({ ...RECORD, ...change }, "(lost)");
  if (expected) expect(message).toMatchObject(expected);
  else expect(message).toBeNull();
});
