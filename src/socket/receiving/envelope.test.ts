/*
 * Feeds odd dates of a relay to the parser, then follows such envelopes through storage, export
 * and backup. A bad date must neither win over later messages nor make a stored one unusable.
 */
import { expect, test } from "vitest";
import { loadWholeChat } from "@/db/local";
import { learnRelayTime } from "@/net/relayClock";
import { toMessage } from "@/store/backup/fromRecords";
import { toBackupMessage } from "@/store/backup/records";
import { toExportedMessage } from "@/store/dataExport";
import {
  introduce,
  newPerson,
  receive,
  sendPayload,
  startFakeRelay,
  use,
} from "../../../test/people";
import { parseReceivedEnvelope } from "./envelope";

test("a relay can't date an envelope far into the future, where it would stay the newest for good", () => {
  const parse = (createdAt: number) =>
    parseReceivedEnvelope({ id: "id", ciphertext: "", createdAt })?.createdAt;
  expect(parse(5)).toBe(5);
  // The parser allows five minutes ahead, so a day is cut to 300,000 ms. It reads the clock before
  // the expected value is computed, so the bound can't be the smaller one.
  expect(parse(Date.now() + 86_400_000)).toBeLessThanOrEqual(Date.now() + 300_000);
  expect(parse(Number.POSITIVE_INFINITY)).toBeUndefined();
});

// A JavaScript Date reaches 8.64e15 ms to either side of 1970, so -9e15 has no calendar date at
// all.
test.each([
  ["between two milliseconds", Date.now() + 0.5],
  ["before all calendars", -9e15],
])(
  "a text that a relay dates %s can be exported, and is there after a restore",
  async (id, createdAt) => {
    startFakeRelay();
    const own = await newPerson();
    const peer = await newPerson();
    await introduce(own, peer);
    await introduce(peer, own);
    learnRelayTime(JSON.stringify({ error: "stale_signature", now: Date.now() + 0.25 }));
    await sendPayload(peer, own, { type: "direct_msg", text: "hello" }, id);
    // Only the date is replaced: the box itself stays as the peer sealed it, so it still opens.
    const envelopes = own.waiting.map((wire) => parseReceivedEnvelope({ ...wire, createdAt }));
    await use(own);
    await receive(
      own,
      envelopes.filter((envelope) => envelope !== null),
    );
    const [message] = await loadWholeChat(peer.identity.orvelId);
    if (!message) throw new Error("nothing came");
    expect(toExportedMessage(message, false).body).toBe("hello");
    expect(toMessage(toBackupMessage(message), "")?.body).toBe("hello");
  },
);
