/*
 * Checks the derivation of mailboxes against a second one built on Node's own crypto, then what is
 * stored about them: roots, told lists and login days. Values go in through the setters and are
 * read back through the getters, while damaged ones are written straight into the store, past the
 * setters that would ignore them.
 */
import { createHash, createPrivateKey, createPublicKey, hkdfSync } from "node:crypto";
import { expect, it } from "vitest";
import { secureStore } from "@/platform/secureStore";
import { DAY_MS } from "@/utils/durations";
import { toB64 } from "@/utils/encoding";
import {
  deriveMailbox,
  epochFor,
  getContactCurrentMailboxId,
  getLastMailboxConnectEpoch,
  getOwnMailboxesForEpochs,
  getOwnMailboxList,
  getOwnMailboxRootB64,
  setContactMailboxRoot,
  setLastMailboxConnectEpoch,
} from "./mailboxId";
import { LIST_DAYS, parseMailboxList, saveToldMailboxes } from "./mailboxList";

/** The same by other means: contacts must come to the same mailbox. */
function mailboxIdOf(root: Uint8Array, day: string): string {
  // The 16 hex digits are 8 bytes, highest first, just as deriveMailbox writes the day in two
  // 32-bit halves.
  const info = Buffer.concat([Buffer.from("CorvaneMailbox"), Buffer.from(day, "hex")]);
  const seed = Buffer.from(hkdfSync("sha256", root, Buffer.alloc(0), info, 32));
  // Node wants the seed wrapped as PKCS#8; the last 32 bytes of the exported SPKI are the bare
  // public key.
  const pkcs8 = Buffer.concat([Buffer.from("302e020100300506032b657004220420", "hex"), seed]);
  const key = createPublicKey(createPrivateKey({ key: pkcs8, format: "der", type: "pkcs8" }));
  const publicKey = key.export({ format: "der", type: "spki" }).subarray(-32);
  return createHash("sha256").update(publicKey).digest().subarray(0, 16).toString("base64");
}

const root = new Uint8Array(32).fill(9);
/**
 * 60 * 16 = 960 bytes is the length a list must have, so the refused texts that use it fail for
 * their day or their spacing.
 */
const LISTED = toB64(new Uint8Array(LIST_DAYS * 16));

// 2 ** 32 + 1 doesn't fit into 32 bits: it puts 1 into the upper half and 1 into the lower.
it.each([
  [0, "0000000000000000"],
  [20_000, "0000000000004e20"],
  [2 ** 32 + 1, "0000000100000001"],
])("derives the mailbox of day %i", (epoch, day) => {
  expect(deriveMailbox(root, epoch).mailboxIdB64).toBe(mailboxIdOf(root, day));
});

it("changes days at midnight UTC", () => {
  const midnight = Date.UTC(2026, 0, 2);
  expect(epochFor(midnight) - epochFor(midnight - 1)).toBe(1);
});

it("makes the own root once, also for calls at the same moment, and again when it's damaged", async () => {
  // Without the turn that ownRoot waits for, both calls could find nothing stored and each make a
  // root.
  const [first, second] = await Promise.all([getOwnMailboxRootB64(), getOwnMailboxRootB64()]);
  expect(second).toBe(first);
  await secureStore.setItem("orvel.mailboxRoot.self", "damaged");
  const fresh = await getOwnMailboxRootB64();
  expect(fresh).not.toBe(first);
  expect(await getOwnMailboxRootB64()).toBe(fresh);
});

it("keeps only roots of contacts that are well-formed", async () => {
  // The bad texts come before the good root: a refused one leaves the stored root alone, so
  // afterwards the answer wouldn't be null.
  for (const bad of ["", "not base64", toB64(new Uint8Array(31)), toB64(new Uint8Array(33))]) {
    await setContactMailboxRoot("04H-MASW-9NF6", bad);
    expect(await getContactCurrentMailboxId("04H-MASW-9NF6", 0)).toBeNull();
  }
  await setContactMailboxRoot("04H-MASW-9NF6", toB64(root));
  const mailboxId = deriveMailbox(root, 0).mailboxIdB64;
  expect(await getContactCurrentMailboxId("04H-MASW-9NF6", 0)).toBe(mailboxId);
});

it("leads to the listed mailboxes, and after the last one by name, or on another relay to the root's", async () => {
  // 20811 % 28 is 7, so the list starts on day 20804 and ends with 20863: day + 32 is on it, day +
  // 60 isn't.
  const day = 20_811;
  const ids = async (isElsewhere: boolean) =>
    Promise.all(
      [day, day + 32, day + 60].map((epoch) =>
        getContactCurrentMailboxId("ben", epoch * DAY_MS, isElsewhere),
      ),
    );
  const list = parseMailboxList(await getOwnMailboxList(day * DAY_MS));
  await setContactMailboxRoot("ben", toB64(root));
  await saveToldMailboxes("ben", { at: 1, list });
  // Each day yields two mailboxes, the untold root's first, so 0 and 2 are the listed ones of the
  // two days.
  const own = await getOwnMailboxesForEpochs([day, day + 32]);
  const listed = [own[0]?.mailboxIdB64, own[2]?.mailboxIdB64];
  expect(await ids(false)).toEqual([...listed, null]);
  expect(await ids(true)).toEqual([...listed, deriveMailbox(root, day + 60).mailboxIdB64]);
});

it.each(["", "1", "1 AAAA", `-1 ${LISTED}`, `1 ${LISTED} `, `x ${LISTED}`, 7, null])(
  "takes no list that isn't one: %s",
  (text) => expect(parseMailboxList(text)).toBeNull(),
);

it("keeps the last login of each profile", async () => {
  await setLastMailboxConnectEpoch(7);
  await setLastMailboxConnectEpoch(8, "work");
  // Not a whole number, so it is ignored and the 7 stays.
  await setLastMailboxConnectEpoch(1.5);
  expect([await getLastMailboxConnectEpoch(), await getLastMailboxConnectEpoch("work")]).toEqual([
    7, 8,
  ]);
  for (const damaged of ["-1", "1.5", "x"]) {
    await secureStore.setItem("orvel.mailboxRoot.lastEpoch", damaged);
    expect(await getLastMailboxConnectEpoch()).toBeNull();
  }
});
