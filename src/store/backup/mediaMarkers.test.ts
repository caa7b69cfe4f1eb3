/*
 * Checks which bracketed openings of a body count as media: typed ones must survive export and
 * backup unchanged, real ones leave only their caption.
 */
import { expect, test } from "vitest";
import { exportBody } from "../dataExport";
import { toMessage } from "./fromRecords";
import { toBackupMessage } from "./records";

const BLOB = "blob:1:key";
const message = (body: string) =>
  ({ id: "1", chatId: "ben", direction: "out", body, createdAt: 1 }) as const;

test.each([
  "[call] me tomorrow",
  "[image] of the house: [here]",
  "[file: see what I sent]",
  "[multi:2] is a pack of two",
  "[viewonce] is a nice word",
  "[call:Ben] at nine, then [mail:Tea]",
])("%s was typed, and comes back", (body) => {
  expect(exportBody(message(body))).toBe(body);
  expect(toMessage(toBackupMessage(message(body)), "(lost)")?.body).toBe(body);
});

// Each row gives a body and the caption left of it. In the row with "[multi:2]" the head goes
// first, then both references, one bracket at a time, until "both" remains.
test.each([
  ["[poll:Where [to]?|Home|Away]", ""],
  ["[call:missed:audio:0s]", ""],
  ["[viewonce]\na secret", ""],
  ["[audio:12s]", ""],
  ["[image:https://a.example/x] the [old] house", " the [old] house"],
  [`[multi:2][image:${BLOB}][file:a.pdf:${BLOB}]both`, "both"],
  ["[file:passwords:file:///data/x]", ""],
])("%s stands for media, in a backup and in a file made by others", (body, text) => {
  expect(exportBody(message(body))).toBe("[attachment omitted]");
  expect(toBackupMessage(message(body))).toMatchObject({ body: text, attachment: true });
  // The raw body skips toBackupMessage here, so toMessage has to strip the markers itself.
  const restored = toMessage(message(body), "(lost)");
  expect(restored?.body).toBe(text ? `${text}\n(lost)` : "(lost)");
});
