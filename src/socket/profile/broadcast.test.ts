/*
 * Checks whom a profile broadcast reaches, and what is remembered for the next one: a fingerprint
 * of the profile and the peers that missed it. Before each test ana and ben are greeted, which
 * gives them sessions, while a third contact stays without. The helper `broadcast` logs in anew,
 * runs one broadcast and returns the recipients seen by the fake home relay; sends to other relays
 * collect in `accepting` until a test answers them. The last tests cover the photo rules and the
 * fingerprint without sending anything.
 */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { createIdentity, type Identity } from "@/crypto/identity";
import { vault } from "@/crypto/vault";
import { loadOutboxJobs, withDb } from "@/db/local";
import { setContactMailboxRoot } from "@/net/mailboxId";
import { useIdentity } from "@/store/identity";
import { usePreferences } from "@/store/preferences";
import type { Contact } from "@/types/contact";
import type { WireEnvelope } from "@/types/wire";
import { toB64, utf8 } from "@/utils/encoding";
import { ss } from "@/utils/secureStore";
import { addPeer, goOffline, logInToFakeRelay, preKeysOf } from "../../../test/fakeRelay";
import { pictureOf } from "../../../test/pictureOf";
import { cancelOutboxScheduler } from "../outbox";
import {
  avatarFieldsFor,
  broadcastProfileUpdate,
  profileFingerprint,
  receivedAvatar,
  sendProfileTo,
} from "./broadcast";

/** Other relays accept envelopes when a test says so. */
const accepting = vi.hoisted(() => [] as (() => void)[]);
// `vi.mock` is moved above the imports, so `accepting` has to come from `vi.hoisted` to exist by
// then.
vi.mock("@/net/foreignRelays", async (original) => ({
  ...(await original<object>()),
  foreignRelayHttp: async (_: unknown, path: string) => ({
    status: 200,
    body: JSON.stringify(preKeysOf(path.split("/").at(-1))),
  }),
  // Each send stays open until its function in `accepting` is called, so the array's length is the
  // number of unanswered sends.
  sendViaForeignRelay: () => new Promise((resolve) => accepting.push(() => resolve({ ok: true }))),
}));

let me: Identity;
let ana: Contact;
let ben: Contact;

beforeAll(async () => {
  await vault.unlock("self");
  me = createIdentity();
});
beforeEach(async () => {
  await withDb((db) => db.execute("DELETE FROM outbox; DELETE FROM contacts"));
  useIdentity.setState({ identity: me, displayName: "Me", avatarImage: "fox", status: "ready" });
  logInToFakeRelay();
  [ana, ben] = [await addPeer(), await addPeer()];
  await addPeer(); // has no session
  // A broadcast passes over peers without a session, and this greeting opens one.
  await sendProfileTo(ana, me);
  await sendProfileTo(ben, me);
});
afterEach(() => {
  cancelOutboxScheduler();
  goOffline();
  usePreferences.setState({ duressActive: false });
});

/** Whom the profile was sent to, and who answered for it. */
async function broadcast(
  answer?: (envelope: WireEnvelope) => unknown,
  options?: { force: boolean },
): Promise<string[]> {
  const { envelopes } = logInToFakeRelay(answer);
  await broadcastProfileUpdate(me, options);
  expect(envelopes().every(({ wakeHint }) => wakeHint === "silent")).toBe(true);
  // Peers are served side by side, so the order of arrival means nothing.
  return envelopes()
    .map(({ to }) => to)
    .sort();
}

test("a change reaches everyone, in the end", async () => {
  const both = [ana.orvelId, ben.orvelId].sort();
  const refuseBen = ({ to }: WireEnvelope) => ({ ok: to !== ben.orvelId });
  expect(await broadcast(refuseBen)).toEqual(both);
  // The fingerprint is unchanged, so only those noted as missed are due. Ben's refusal put him
  // there, next to the contact without a session.
  expect(await broadcast(refuseBen)).toEqual([ben.orvelId]);
  expect(await broadcast()).toEqual([ben.orvelId]);
  // Only the contact without a session is still noted, and that alone starts no broadcast.
  expect(await broadcast()).toEqual([]);
  expect(await broadcast(undefined, { force: true })).toEqual(both);

  useIdentity.setState({ displayName: "New name" });
  usePreferences.setState({ duressActive: true });
  // The new name isn't recorded as told, so it still goes to both once duress is over.
  expect(await broadcast()).toEqual([]);
  usePreferences.setState({ duressActive: false });
  expect(await broadcast()).toEqual(both);
});

test("no contact is read for those without a session, and they get the profile once there is one", async () => {
  const later = await addPeer();
  await broadcast();
  const statements = await withDb((db) => [vi.spyOn(db, "all"), vi.spyOn(db, "first")]);
  expect(await broadcast()).toEqual([]);
  const texts = statements.flatMap(({ mock }) => mock.calls.map(([sql]) => sql));
  // The stored list of missed peers is enough to stop early: one query asks for the sessions of
  // them all, and the contacts stay unread.
  expect(texts.filter((sql) => sql.includes("FROM contacts"))).toEqual([]);
  expect(texts.filter((sql) => sql.includes("FROM ratchet_sessions"))).toHaveLength(1);
  for (const statement of statements) statement.mockRestore();
  await sendProfileTo(later, me);
  // `sendProfileTo` doesn't touch the record, so the peer still counts as missed and is now within
  // reach.
  expect(await broadcast()).toEqual([later.orvelId]);
});

test("a change waits for no other relay, and goes there until it is accepted", async () => {
  const far = await addPeer({ relayOnion: `${"a".repeat(56)}.onion` });
  await setContactMailboxRoot(far.orvelId, toB64(new Uint8Array(32)));
  const accept = async () => {
    await vi.waitFor(() => expect(accepting).toHaveLength(1));
    accepting.pop()?.();
  };
  // Not awaited yet: it ends only when the relay accepts, which `accept` does next.
  const greeting = sendProfileTo(far, me);
  await accept();
  await greeting;

  const both = [ana.orvelId, ben.orvelId].sort();
  useIdentity.setState({ displayName: "Newer name" });
  expect(await broadcast()).toEqual(both);
  // `splice` drops the open send without answering it, so far stays noted as missed and the next
  // broadcast tries again.
  await vi.waitFor(() => expect(accepting.splice(0)).toHaveLength(1)); // no answer ever comes
  expect(await broadcast()).toEqual([]);
  await accept();
  const told = `orvel.pbh.${me.orvelId}`;
  // The peer is struck off in the background after the answer, hence the polling.
  await vi.waitFor(async () => expect(await ss.get(told)).not.toContain(far.orvelId));
  await broadcast();
  expect(accepting).toEqual([]);
});

test("offline, a single profile waits in the outbox", async () => {
  goOffline();
  await sendProfileTo(ana, me);
  const [job, ...others] = await loadOutboxJobs();
  expect(others).toEqual([]);
  // Comparing entries instead of objects also fixes the order of the fields.
  expect(Object.entries(JSON.parse(job?.payload ?? ""))).toEqual([
    ["type", "profile_update"],
    ["senderName", "Me"],
    ["senderColor", expect.any(String)],
    ["senderImage", "fox"],
    ["senderStatus", ""],
    ["deliveryToken", expect.any(String)],
    ["mailboxRoot", expect.any(String)],
    ["mailboxes", expect.any(String)],
    ["mailboxRelay", null],
    ["caps", ["sealed-calls", "sealed-first-contact", "inner-ids", "names-recipient"]],
  ]);
});

test("the photo goes to whom it is meant for", () => {
  const withheld = { senderImage: null, senderImageCleared: true };
  expect(avatarFieldsFor("contacts", ana, "fox")).toEqual({ senderImage: "fox" });
  // A null without `senderImageCleared` leaves the peer's copy of the photo as it is; the withheld
  // form has it removed.
  expect(avatarFieldsFor("contacts", ana, "fox", true)).toEqual({ senderImage: null });
  expect(avatarFieldsFor("contacts", { ...ana, pending: true }, "fox")).toEqual(withheld);
  expect(avatarFieldsFor("contacts", null, "fox")).toEqual(withheld);
  expect(avatarFieldsFor("all", null, "fox")).toEqual({ senderImage: "fox" });
  expect(avatarFieldsFor("none", ana, "fox")).toEqual(withheld);
});

const PHOTO = pictureOf(2048, 2048);
// 2048 × 2048 pixels are still accepted, one row more isn't. A preset name may have up to 32
// characters, so 33 are refused, as are paths and addresses.
test.each([
  ["fox", "fox"],
  [PHOTO, PHOTO],
  [pictureOf(2048, 2049), undefined],
  [PHOTO.replace("png", "bmp"), undefined],
  ["data:image/png;base64,AAAA", undefined],
  ["file:///documents/x.jpg", undefined],
  ["x".repeat(33), undefined],
  [null, undefined],
])("of a received photo %s, %s is kept", (senderImage, kept) => {
  expect(receivedAvatar({ senderImage })).toBe(kept);
  expect(receivedAvatar({ senderImage, senderImageCleared: true })).toBeNull();
});

test("the fingerprint counts UTF-16 units", () => {
  expect(profileFingerprint("")).toBe("811c9dc5");
  expect(profileFingerprint("a")).toBe("e40c292c");
  // "€" is one UTF-16 unit but three bytes in UTF-8. The right side hashes those bytes as three
  // units, so equal results would mean that bytes were counted.
  expect(profileFingerprint("€")).not.toBe(profileFingerprint(String.fromCharCode(...utf8("€"))));
});
