/*
 * Runs the contacts store against the local database and a started network of an official and a
 * self-hosted relay. A test usually stores a contact, loads the list, calls an action, and then
 * compares the list in memory with the row, since the two have to agree. The network and its three
 * clients are shared by the whole run, so a test that stops a relay has to start it again. Rows of
 * contacts and messages, the store, the home relay and duress mode are reset before each test;
 * sessions, mailbox roots and other preferences are not.
 */
import { afterAll, beforeAll, beforeEach, describe, expect, test, vi } from "vitest";
import { OFFICIAL_ONION } from "@/config";
import {
  getContact,
  loadRatchetSession,
  saveContact,
  saveMessage,
  saveRatchetSession,
  setActiveDbSlot,
  withDb,
} from "@/db/local";
import i18n from "@/i18n";
import { resetHomeRelay, setHomeRelay } from "@/net/homeRelay";
import { getContactMailboxRoot } from "@/net/mailboxId";
import { setFault } from "@/platform/faults";
import { translate } from "@/runtime/services";
import type { Contact } from "@/types/contact";
import { toB64 } from "@/utils/encoding";
import { type Network, startNetwork } from "../../relay/network";
import { createClient } from "../../relay/testClient";
import {
  findContact,
  findMember,
  findPeer,
  NoAnswerError,
  ownOrvelId,
  UnreachableMemberError,
  useContacts,
  zeroTrustBlocks,
} from "./contacts";
import { useMessages } from "./messages";
import { usePreferences } from "./preferences";

let network: Network;
/** Registered on the official relay, on the self-hosted one, and nowhere. */
let ana: ReturnType<typeof createClient>;
let ben: ReturnType<typeof createClient>;
let eve: ReturnType<typeof createClient>;

/**
 * The getter itself, not a state: each `store()` reads what is there now. A state that was kept
 * from before an action would still show the old list.
 */
const store = useContacts.getState;
const listed = () => store().contacts.map(({ orvelId }) => orvelId);
const setDuress = (duressActive: boolean) => usePreferences.setState({ duressActive });
/**
 * Whole rows in a fixed order, so that a comparison of before and after notices a change in any
 * column.
 */
const allRows = () => withDb((db) => db.all("SELECT * FROM contacts ORDER BY orvel_id"));

/**
 * The key is the client's own and so fits its Orvel ID, unless `fields`, which come last, replace
 * it: `publicKeyB64: "old"` makes a contact whose key has changed. There is no signing key unless
 * a test gives one.
 */
const contactOf = (client: typeof ana, fields: Partial<Contact> = {}): Contact => ({
  orvelId: client.orvelId,
  publicKeyB64: client.identity().publicKey,
  name: client.orvelId,
  verified: false,
  addedAt: 1000,
  ...fields,
});

/**
 * The row alone doesn't reach the list; `hydrate` brings it there. Tests about a list that isn't
 * loaded yet call `saveContact` without this.
 */
async function stored(contact: Contact): Promise<void> {
  await saveContact(contact);
  await store().hydrate();
}

beforeAll(async () => {
  network = await startNetwork({ relay: { workBits: 4 } });
  process.env.GATEWAY = network.addresses[0];
  ana = createClient(network.official);
  ben = createClient(network.selfHosted);
  eve = createClient(network.official);
  // Eve is left out: tests that need a failing look-up, or none at all, rely on no relay knowing
  // her.
  await Promise.all([ana.register(), ben.register()]);
  ownOrvelId.register(() => "04H-MASW-9NF6");
  translate.register((key, options) => i18n.t(key, { ...options }));
});
afterAll(() => network.stop());

beforeEach(async () => {
  setDuress(false);
  resetHomeRelay();
  await withDb((db) => db.execute("DELETE FROM contacts; DELETE FROM messages"));
  // `true` replaces the state instead of merging into it, so changed keys noted by the test before
  // go as well. The initial state has the actions in it, so they stay.
  useContacts.setState(useContacts.getInitialState(), true);
});

describe("adding by Orvel ID", () => {
  test("stores what the directory knows, and puts it in front", async () => {
    await stored(contactOf(eve));
    // Spaces and lower case in the ID, and spaces around the name, must make no difference: the
    // result has Ana's ID as she registered it, and "Ana".
    const added = await store().addByOrvelId(` ${ana.orvelId.toLowerCase()} `, " Ana ");
    const { publicKey, signingPublicKey } = ana.identity();
    expect(added).toMatchObject({
      orvelId: ana.orvelId,
      publicKeyB64: publicKey,
      signingPublicKeyB64: signingPublicKey,
      name: "Ana",
      profileName: ana.orvelId,
      verified: false,
      pending: false,
      relayOnion: null,
    });
    expect(await getContact(ana.orvelId)).toMatchObject({ nickname: "Ana" });
    expect(listed()).toEqual([ana.orvelId, eve.orvelId]);
  });

  test("finds people on the relay that their address names", async () => {
    const { onion } = network.selfHosted;
    const added = await store().addByOrvelId(ben.orvelId, null, { relay: { onion } });
    expect(added.relayOnion).toBe(onion);
    await setHomeRelay({ relay: { onion }, since: 1, previous: null });
    const official = { onion: OFFICIAL_ONION };
    // The official relay is stored as null even when it was named outright and the home relay is
    // another one.
    expect(await store().addByOrvelId(ana.orvelId, null, { relay: official })).toMatchObject({
      relayOnion: null,
    });
  });

  test("from a relay of one's own the official one is asked next, but not for strangers", async () => {
    const { onion } = network.selfHosted;
    await setHomeRelay({ relay: { onion }, since: 1, previous: null });
    // Somebody found on a home relay of one's own keeps its onion, because null would mean the
    // official relay.
    expect((await store().addByOrvelId(ben.orvelId)).relayOnion).toBe(onion);
    // The home relay answers that it doesn't know Ana, and there it ends for a pending contact:
    // the official relay, which does know her, isn't asked. The same ID without `pending` is found
    // in the next step.
    await expect(store().addByOrvelId(ana.orvelId, null, { pending: true })).rejects.toThrow(
      "No identity found",
    );
    expect((await store().addByOrvelId(ana.orvelId)).relayOnion).toBeNull();
  });

  test("says why it can't", async () => {
    const add = store().addByOrvelId;
    await expect(add(" 04h-masw-9nf6 ")).rejects.toThrow(
      "Cannot add your own Orvel ID as a contact.",
    );
    await expect(add(eve.orvelId)).rejects.toThrow(
      `No identity found for ${eve.orvelId}. Has your peer opened the app yet?`,
    );
    // The relay now gives Eve's key for Ana's ID. An ID has to match its key, so the add is
    // refused, although the relay did answer.
    network.official.lieAbout(ana.orvelId, { publicKey: eve.identity().publicKey });
    await expect(add(ana.orvelId)).rejects.toThrow(
      `The directory returned a key that does not match ${ana.orvelId}. Refusing to add this contact — ask them to share their QR code instead.`,
    );
    network.official.lieAbout(ana.orvelId, {});
    // A stopped relay gives no answer at all, which must read differently from a 404: the words
    // are about the connection, not about an unknown ID.
    await network.official.stop();
    await expect(add(ana.orvelId)).rejects.toThrow(
      "Could not connect to the server. Check your internet connection and try again.",
    );
    // Later tests use the same relay, so it has to run again before this one ends.
    await network.official.restart();
    // None of the four refusals may leave a row or an entry in the list behind.
    expect(await allRows()).toEqual([]);
    expect(listed()).toEqual([]);
  });

  // Each case gives the options of the add, the contact before it, and the fields that change.
  // Expected is `before` with `after` laid over it, so a field that `after` doesn't name has to
  // stay: a pending add leaves a blocked and hidden contact blocked and hidden.
  test.each([
    ["someone unknown who writes", { pending: true }, { blocked: true, hidden: true }, {}],
    ["a pending contact", {}, { pending: true }, { pending: false }],
    [
      "a removed and blocked contact",
      {},
      { blocked: true, hidden: true, nickname: "Eve" },
      { blocked: false, hidden: false, nickname: "Eve" },
    ],
    [
      "a request that was blocked and removed",
      {},
      { pending: true, blocked: true, hidden: true },
      { pending: false, blocked: false, hidden: false },
    ],
  ])("without a look-up: %s", async (_, options, before, after) => {
    // No relay knows Eve, so an add that looked her up would fail here. That it succeeds shows
    // that the stored contact was enough.
    await stored(contactOf(eve, before));
    await store().addByOrvelId(eve.orvelId, null, options);
    expect(await getContact(eve.orvelId)).toMatchObject({ ...before, ...after });
    expect(store().get(eve.orvelId)).toMatchObject({ ...before, ...after });
  });
});

test("a member of a group counts as unreachable only when the relay has said so", async () => {
  // A number is no key, so this answer decides nothing about Ana and `findMember` passes the
  // NoAnswerError on. The spoilt answer is used up by that one look-up: Eve then gets a real
  // refusal, and Ana is found at the end.
  network.official.spoil("GET /identity/:id", { answer: { publicKey: 5 } });
  await expect(findMember(ana.orvelId)).rejects.toThrow(NoAnswerError);
  await expect(findMember(eve.orvelId)).rejects.toThrow(UnreachableMemberError);
  expect(await findMember(ana.orvelId)).toMatchObject({ pending: true, hidden: true });
});

describe("adding by QR code", () => {
  test("stores the scanned key and root, and asks the contact's relay for the signing key", async () => {
    const root = toB64(new Uint8Array(32).fill(7));
    const { publicKey, signingPublicKey } = ben.identity();
    const { onion } = network.selfHosted;
    // A function, because the same add runs twice: once while the secure store fails, and once
    // when it works again.
    const add = () => store().addFromQR(ben.orvelId, publicKey, null, { onion }, root);
    setFault("secureStore.setItem", "fail"); // nobody could write there
    await expect(add()).rejects.toThrow();
    setFault("secureStore.setItem", null);
    // If the root can't be kept, there must be no contact either. Otherwise a row would stand
    // there without the root that came with its code.
    expect(await getContact(ben.orvelId)).toBeNull();
    const result = await add();
    expect(result).toMatchObject({ kind: "added", contact: { verified: true, relayOnion: onion } });
    expect(await getContactMailboxRoot(ben.orvelId)).toEqual(new Uint8Array(32).fill(7));
    // `addFromQR` doesn't wait for the relay: the contact is there at once, and the signing key
    // follows when the answer comes. Hence the repeated look instead of a single check.
    await vi.waitFor(() =>
      expect(store().get(ben.orvelId)?.signingPublicKeyB64).toBe(signingPublicKey),
    );
  });

  test("verifies a contact, and reports another key without a change", async () => {
    await stored(contactOf(ana, { blocked: true }));
    const { publicKey } = ana.identity();
    // Scanning a blocked contact that is still shown verifies it but doesn't unblock it. Only one
    // that was removed, as in the next step, comes back unblocked and visible.
    expect(await store().addFromQR(ana.orvelId, publicKey)).toMatchObject({
      kind: "already_exists",
      contact: { verified: true, blocked: true },
    });
    await stored(contactOf(ana, { blocked: true, hidden: true })); // removed, and now added again
    expect(await store().addFromQR(ana.orvelId, publicKey)).toMatchObject({
      contact: { verified: true, blocked: false, hidden: false },
    });
    const root = toB64(new Uint8Array(32).fill(8));
    const { onion } = network.selfHosted;
    // A code for a known contact can also bring news: its relay and its root replace the stored
    // ones.
    await store().addFromQR(ana.orvelId, publicKey, null, { onion }, root);
    expect((await getContact(ana.orvelId))?.relayOnion).toBe(onion);
    expect(await getContactMailboxRoot(ana.orvelId)).toEqual(new Uint8Array(32).fill(8));
    // Makes the self-hosted relay give Ana's key too. While both relays know her, a link without a
    // relay doesn't count as a move back, so the onion stays.
    network.selfHosted.spoil("GET /identity/:id", { status: 200, answer: ana.identity() });
    await store().addFromLink({
      ...{ orvelId: ana.orvelId, publicKeyB64: publicKey },
      ...{ relay: null, mailboxRootB64: null }, // it may be an old one
    });
    expect((await getContact(ana.orvelId))?.relayOnion).toBe(onion);
    await store().addFromQR(ana.orvelId, publicKey); // she has gone back to the official relay
    expect((await getContact(ana.orvelId))?.relayOnion).toBeNull();
    await stored(contactOf(ana, { publicKeyB64: "old" }));
    expect(await store().addFromQR(ana.orvelId, publicKey)).toMatchObject({
      kind: "mitm_detected",
      oldKey: "old",
      newKey: publicKey,
    });
    // The other key is only reported. The row keeps the old one, and the scan doesn't count as a
    // verification.
    expect(await getContact(ana.orvelId)).toMatchObject({ publicKeyB64: "old", verified: false });
    // This key differs from the stored one as well, yet the answer is an error and not
    // `mitm_detected`: whether key and ID belong together is decided first.
    await expect(store().addFromQR(ana.orvelId, eve.identity().publicKey)).rejects.toThrow(
      "Invalid contact: the Orvel ID does not match its key.",
    );
  });
});

test("who is back on the official relay is found there again by a link, or by the Orvel ID", async () => {
  const { onion: relayOnion } = network.selfHosted;
  const { publicKey: publicKeyB64 } = ana.identity();
  const link = { orvelId: ana.orvelId, publicKeyB64, relay: null, mailboxRootB64: null };
  const relayAfter = async (add: () => Promise<unknown>) => {
    await add();
    return (await getContact(ana.orvelId))?.relayOnion;
  };
  for (const add of [() => store().addFromLink(link), () => store().addByOrvelId(ana.orvelId)]) {
    // Each way starts from a contact on the self-hosted relay again, since the way before it ended
    // on the official one.
    await stored(contactOf(ana, { relayOnion }));
    // Both know her: she has just moved there.
    network.selfHosted.spoil("GET /identity/:id", { status: 200, answer: ana.identity() });
    // The spoilt answer lasts for one look-up. At the first add both relays give Ana's key, so the
    // self-hosted one counts and its onion stays. At the second only the official one still does,
    // and the onion becomes null.
    expect(await relayAfter(add)).toBe(relayOnion);
    expect(await relayAfter(add)).toBeNull();
  }
});

test("a changed key blocks a zero-trust contact until it is confirmed", async () => {
  const old = { publicKeyB64: "old", signingPublicKeyB64: "old signing", zeroTrust: true };
  await stored(contactOf(ana, old));
  await saveRatchetSession(ana.orvelId, "old session");
  const { publicKey } = ana.identity();
  // The stored key is "old" and the relay gives Ana's real one, so the check returns that and
  // notes it as changed. The row isn't touched until the change is confirmed.
  expect(await store().checkKey(ana.orvelId)).toBe(publicKey);
  expect(zeroTrustBlocks(ana.orvelId)).toBe(true);
  // Switching zero trust off lifts the block but doesn't forget the changed key: switched on
  // again, it blocks again without another look-up.
  await store().setZeroTrust(ana.orvelId, false);
  expect(zeroTrustBlocks(ana.orvelId)).toBe(false);
  await store().setZeroTrust(ana.orvelId, true);

  // Eve's key doesn't fit Ana's ID, so it is refused before anything is stored, and the block
  // stays.
  await expect(store().confirmKeyChange(ana.orvelId, eve.identity().publicKey)).rejects.toThrow(
    "does not match its key",
  );
  expect(zeroTrustBlocks(ana.orvelId)).toBe(true);
  await store().confirmKeyChange(ana.orvelId, publicKey);
  expect(zeroTrustBlocks(ana.orvelId)).toBe(false);
  // The session and the signing key were made with the old key, so both go with it. Kept, they
  // would be used together with a key that they don't belong to.
  expect(await loadRatchetSession(ana.orvelId)).toBeNull();
  expect(await getContact(ana.orvelId)).toMatchObject({
    publicKeyB64: publicKey,
    signingPublicKeyB64: undefined,
    verified: true,
  });
});

test("trust in the key that is stored keeps the session", async () => {
  const { publicKey, signingPublicKey } = ana.identity();
  await stored(contactOf(ana, { signingPublicKeyB64: signingPublicKey }));
  await saveRatchetSession(ana.orvelId, "session");
  // The confirmed key is the stored one, so nothing that hangs on it is out of date: only the mark
  // as verified is new, and the signing key and the session stay.
  expect(await store().confirmKeyChange(ana.orvelId, publicKey)).toMatchObject({
    verified: true,
    signingPublicKeyB64: signingPublicKey,
  });
  expect(await loadRatchetSession(ana.orvelId)).toBe("session");
});

describe("changes", () => {
  test("at the same moment are all kept, and are there after a restart", async () => {
    await stored(contactOf(ana, { profileName: "ana", nickname: "Annie" }));
    // All five start before any has ended, and each sets fields of its own. If one wrote back a
    // whole contact that it had read too early, another's field would be missing below. The blank
    // nickname becomes null.
    await Promise.all([
      store().setNickname(ana.orvelId, "  "),
      store().updateContactProfile(ana.orvelId, " Ana Q ", "#123456", "photo", "busy"),
      store().muteContact(ana.orvelId, true, 5000),
      store().updateContactCaps(ana.orvelId, ["sealed-calls"]),
      store().pinContact(ana.orvelId, true),
    ]);
    const expected = {
      name: "Ana Q",
      nickname: null,
      color: "#123456",
      avatarImage: "photo",
      mutedUntil: 5000,
      caps: ["sealed-calls"],
      pinned: true,
    };
    expect(store().get(ana.orvelId)).toMatchObject(expected);
    expect(await getContact(ana.orvelId)).toMatchObject(expected);
    // Undefined leaves a field as it is, null empties it: the photo goes, while the status "busy"
    // stays.
    await store().updateContactProfile(ana.orvelId, undefined, undefined, null);
    expect(store().get(ana.orvelId)).toMatchObject({ avatarImage: null, status: "busy" });
  });

  test("a pin that is set while a contact's new look is being stored stays", async () => {
    await stored(contactOf(ana));
    let [looks, pinning] = [0, Promise.resolve()];
    // The pin starts inside the second call of the change function, so it falls between reading
    // the row and storing it. Without a second call `pinning` would never start, and the checks
    // for `pinned` would fail.
    await store().changeContact(ana.orvelId, () => {
      if (++looks === 2) pinning = store().pinContact(ana.orvelId, true); // it has been read by then
      return { status: "here" };
    });
    await pinning;
    expect(store().get(ana.orvelId)).toMatchObject({ pinned: true, status: "here" });
    expect(await getContact(ana.orvelId)).toMatchObject({ pinned: true, status: "here" });
  });

  test("that change nothing draw nothing anew", async () => {
    await stored(contactOf(ana, { caps: ["a"] }));
    const before = store().get(ana.orvelId);
    await store().updateContactCaps(ana.orvelId, ["a"]);
    await store().hydrate();
    // `toBe` asks for the very same object, not an equal one. Equal capabilities in a new array,
    // or loading the list again, must not replace it, or whatever shows the contact would be drawn
    // anew.
    expect(store().get(ana.orvelId)).toBe(before);
  });

  // `left` is what has to remain of the row, and null means that no contact is found any more. A
  // blocked one stays in the list as hidden, so that the block holds, but it loses its pin.
  test.each([
    ["is gone", {}, null],
    ["that is blocked stays, hidden", { blocked: true, pinned: true }, { hidden: true }],
  ])("a removed contact %s", async (_, fields, left) => {
    await stored(contactOf(ana, fields));
    await saveRatchetSession(ana.orvelId, "session");
    const message = { id: "m", chatId: ana.orvelId, direction: "in", body: "", createdAt: 1 };
    // In `message` the direction has widened to a plain string; given again here, it has the
    // literal type "in".
    await saveMessage({ ...message, direction: "in" });
    await store().removeContact(ana.orvelId);
    const row = await getContact(ana.orvelId);
    if (left) expect(row).toMatchObject({ ...left, blocked: true, pinned: false });
    else expect(row).toBeNull();
    expect(listed()).toEqual(left ? [ana.orvelId] : []);
    expect(await loadRatchetSession(ana.orvelId)).toBe("session"); // they may write again
    expect(await useMessages.getState().loadChat(ana.orvelId)).toEqual([]);
  });

  test("a removed contact is known by its keys alone, and as a new one when it is added again", async () => {
    const { publicKey, signingPublicKey } = ana.identity();
    const told = { nickname: "Annie", profileName: "Ana", avatarImage: "photo", status: "here" };
    const { onion } = network.selfHosted;
    const keys = { signingPublicKeyB64: signingPublicKey, relayOnion: onion };
    await stored(contactOf(ana, { ...told, ...keys, verified: true, zeroTrust: true }));
    await usePreferences.getState().set("mentionsOnlyChats", [ben.orvelId, ana.orvelId]);
    await store().removeContact(ana.orvelId);
    expect(usePreferences.getState().mentionsOnlyChats).toEqual([ben.orvelId]);
    // News that arrives after the removal: the looks must not come back, but the new relay is
    // taken, as `relayOnion: null` shows below.
    await store().updateContactProfile(ana.orvelId, "Ana", "red", "photo", "here");
    await store().updateContactRelay(ana.orvelId, null);
    expect(await findContact(ana.orvelId)).toBeNull();
    // `toEqual` also fails on extra fields with a value, so a nickname, photo or status that was
    // left over would show. The contact comes back as a request: pending, no longer verified, and
    // without zero trust.
    expect(await findPeer(ana.orvelId)).toEqual({
      ...contactOf(ana),
      signingPublicKeyB64: signingPublicKey,
      relayOnion: null,
      addedAt: expect.any(Number),
      profile: "personal",
      pending: true,
    });

    await store().addFromQR(ana.orvelId, publicKey);
    expect(await getContact(ana.orvelId)).toMatchObject({
      name: ana.orvelId,
      avatarImage: null,
      pending: false,
      signingPublicKeyB64: signingPublicKey, // at once: they may seal their next message with it
    });
  });
});

test("who was removed, and has moved since, is added at the new relay by an old link too", async () => {
  const { orvelId, identity } = ana;
  const { onion } = network.selfHosted;
  await stored(contactOf(ana));
  await store().removeContact(orvelId);
  // The move is learnt after the removal, so it has to be stored with what is kept of her. The
  // link names no relay, yet the contact gets this onion.
  await store().updateContactRelay(orvelId, onion);
  const link = { orvelId, publicKeyB64: identity().publicKey, relay: null, mailboxRootB64: null };
  await store().addFromLink(link);
  expect(await getContact(orvelId)).toMatchObject({ pending: false, relayOnion: onion });
});

test("what is asked for in one profile is never done in the next one", async () => {
  const { orvelId } = ana;
  setActiveDbSlot("next");
  // The other profile has a row for the same contact, so a write that ended up there would change
  // it and show in the comparison.
  await saveContact(contactOf(ana));
  const before = await allRows();
  setActiveDbSlot("self");
  await stored(contactOf(ana));
  const { setBlocked, markVerified, removeContact } = store();
  // All three are started and not awaited, so the profile changes while they are under way.
  const asked = [setBlocked(orvelId, true), markVerified(orvelId, true), removeContact(orvelId)];
  setActiveDbSlot("next");
  // Some may fail because of the switch, and that is fine here. What counts is that they have
  // ended before the rows are compared.
  await Promise.allSettled(asked);
  expect(await allRows()).toEqual(before);
  // `beforeEach` doesn't set the slot, so later tests would go on in the other profile without
  // this.
  setActiveDbSlot("self");
});

test("contacts are found before the list is loaded, but never in duress mode", async () => {
  // Only the row is there, as the list was never loaded: `findContact` has to fall back on the
  // database. In duress mode it must not, or it would give a real contact away.
  await saveContact(contactOf(ana));
  expect(await findContact(ana.orvelId)).toMatchObject({ orvelId: ana.orvelId });
  setDuress(true);
  expect(await findContact(ana.orvelId)).toBeNull();
});

test("duress mode shows invented contacts and writes nothing", async () => {
  await stored(contactOf(ana));
  const before = await allRows();
  setDuress(true);
  await store().hydrate();
  const [first, second] = listed();
  if (!first || !second) throw new Error("no decoy contacts");
  expect(listed()).not.toContain(ana.orvelId);
  // Changes to invented contacts show in the list as real ones would, but live in memory only: the
  // rows at the end have to equal those from the start.
  await store().setBlocked(first, true);
  await store().pinContact(first, true);
  await store().removeContact(second);
  expect(store().get(first)).toMatchObject({ blocked: true, pinned: true });
  expect(listed()).not.toContain(second);
  await expect(store().addByOrvelId(eve.orvelId)).rejects.toThrow(
    "Cannot add contacts in this mode.",
  );
  await expect(store().addContact(contactOf(eve))).rejects.toThrow("duress_mode");
  setDuress(false);
  expect(await allRows()).toEqual(before);
});

test("a list that was read before duress mode began is not shown in it", async () => {
  await saveContact(contactOf(ana));
  // Not awaited, so duress mode begins while the list is still being read. The result that then
  // arrives must give way to the five invented contacts.
  const loading = store().hydrate();
  setDuress(true);
  await loading;
  expect(listed()).toHaveLength(5);
  expect(listed()).not.toContain(ana.orvelId);
});
