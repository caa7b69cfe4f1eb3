/*
 * Tests what buildNotifyShareState gives away under different settings, and how rotateNotifyKeys
 * sorts, drops and adds weekly keys. Both are pure, with the time passed in.
 */
import { expect, test } from "vitest";
import type { Contact } from "@/types/contact";
import type { Group } from "@/types/group";
import { NOTIFY_EPOCH_MS, type NotifyKeyRecord, rotateNotifyKeys } from "./notifyKeys";
import { buildNotifyShareState } from "./notifyShare";

const person = (orvelId: string, more: Partial<Contact> = {}): Contact => ({
  orvelId,
  publicKeyB64: "",
  signingPublicKeyB64: `key of ${orvelId}`,
  name: `name of ${orvelId}`,
  verified: false,
  addedAt: 1,
  ...more,
});

/**
 * At 100 the mute of "over" has ended at 99. A is muted twice, as a chat until 500 and as a
 * contact without end; the contact is written later, so its 0 wins.
 */
const source = {
  mutedChats: ["G", "over", "A"],
  mutedChatsUntil: { over: 99, A: 500 },
  contacts: [
    person("A", { muted: true, mutedUntil: null }),
    person("B", { blocked: true }),
    person("C", { signingPublicKeyB64: undefined }),
  ],
  groups: [{ id: "G", name: "Hikers" } as Group],
  lang: "it",
  master: true,
  show: true,
  disguise: false,
  sound: false,
  keys: [{ e: 1, pk: "public", sk: "secret" }],
  now: 100,
};

test("mutes are always shared; names and keys only while previews show", () => {
  const open = buildNotifyShareState(source);
  expect(open).toMatchObject({ v: 1, lang: "it", muted: { G: 0, A: 0 }, keys: ["secret"] });
  // B is left out as blocked, C for want of a signing key.
  expect(open.contacts).toEqual({ A: ["name of A", "key of A"] });
  expect(open.groups).toEqual({ G: "Hikers" });
  for (const change of [{ show: false }, { disguise: true }]) {
    const closed = buildNotifyShareState({ ...source, ...change });
    // Unlike toMatchObject above, this also fails if the ended mute is still there.
    expect(closed.muted).toEqual({ G: 0, A: 0 });
    expect([closed.keys, closed.contacts, closed.groups]).toEqual([[], {}, {}]);
  }
});

const key = (e: number): NotifyKeyRecord => ({ e, pk: `pk ${e}`, sk: `sk ${e}` });

// In week 9, a key of week 10 or 8.5 is dropped. Keys 8 to 5 gain a 9, and the oldest two fall
// away.
test.each<[stored: unknown[], epochs: number[], changed: boolean]>([
  [[], [9], true],
  [[key(9), key(8), key(7)], [9, 8, 7], false],
  [[key(7), key(9), key(8)], [9, 8, 7], false],
  [[key(9), key(10)], [9], true],
  [[key(9), { ...key(8), e: 8.5 }], [9], true],
  [[key(8), key(7), key(6), key(5)], [9, 8, 7], true],
])("the keys %j", (stored, epochs, changed) => {
  const rotated = rotateNotifyKeys(stored, 9 * NOTIFY_EPOCH_MS);
  expect([rotated.records.map(({ e }) => e), rotated.changed]).toEqual([epochs, changed]);
});
