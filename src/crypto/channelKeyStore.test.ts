/*
 * Runs the sender key store against the app's secure store, checking both the loaded keys and the
 * names of the items behind them.
 */
import { expect, test } from "vitest";
import { ss } from "@/utils/secureStore";
import {
  deleteAllSenderKeysForChannel,
  deleteSenderKey,
  loadAllSenderKeysForChannel,
  loadSenderKey,
  saveSenderKey,
} from "./channelKeyStore";

const key = (fill: number) => ({ chainKey: new Uint8Array(32).fill(fill), iteration: fill });

test("the keys of a group are kept for each member and deleted together", async () => {
  // The three saves run at once and share one list, so none may overwrite another's entry.
  await Promise.all([1, 2, 3].map((i) => saveSenderKey("g+/=", `m${i}`, key(i))));
  // A second save for m1 replaces its key and leaves one entry.
  await saveSenderKey("g+/=", "m1", key(9));
  await deleteSenderKey("g+/=", "m2");
  await deleteSenderKey("g+/=", "nobody");
  expect(await loadAllSenderKeysForChannel("g+/=")).toEqual(
    new Map([
      ["m1", key(9)],
      ["m3", key(3)],
    ]),
  );
  // The stored name has "g-_" for the group "g+/=".
  expect(await ss.get("orvel.channelKey.v1.g-_.m1")).not.toBeNull();
  await deleteAllSenderKeysForChannel("g+/=");
  expect(await loadSenderKey("g+/=", "m1")).toBeNull();
  expect(await ss.get("orvel.channelKeyIndex.v1.g-_")).toBeNull();
});

test.each([
  "{",
  "null",
  '{"chainKeyB64":"AAAA","iteration":0}',
  '{"chainKeyB64":"?","iteration":0}',
])("%s is no key", async (text) => {
  // "AAAA" is valid base64, but holds only 3 bytes.
  await ss.set("orvel.channelKey.v1.g.m", text);
  expect(await loadSenderKey("g", "m")).toBeNull();
});
