import {
  afterEach,
  beforeAll,
  beforeEach,
  describe,
  expect,
  onTestFinished,
  test,
  vi,
} from "vitest";
import { setContactDeliveryToken } from "@/crypto/deliveryToken";
import { createIdentity, type Identity } from "@/crypto/identity";
import { NP_B64_LENGTH } from "@/crypto/notifyPreview";
import { nacl } from "@/crypto/primitives";
import { reviveRatchetState } from "@/crypto/ratchet";
import { vault } from "@/crypto/vault";
import {
  enqueueOutboxJob,
  getMessage,
  loadOutboxJobs,
  loadRatchetSession,
  loadWakeUps,
  saveGroup,
  withDb,
} from "@/db/local";
import { forgetProfile } from "@/db/perProfile";
import { getContactCurrentMailboxId, setContactMailboxRoot } from "@/net/mailboxId";
import { setFault } from "@/platform/faults";
import { secureStore } from "@/platform/secureStore";
import { endEarlierWork } from "@/runtime/profileGuard";
import { useContacts } from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import { resetMessages, useMessages } from "@/store/messages";
import { usePreferences } from "@/store/preferences";
import type { Contact } from "@/types/contact";
import type { MailboxAck, WireEnvelope } from "@/types/wire";
import { CAP_INNER_IDS, notifyCapFor } from "@/utils/caps";
import { fromB64, toB64 } from "@/utils/encoding";
import { SELF_HOSTED_ONION } from "../../relay/network";
import { addPeer, goOffline, logInToFakeRelay, preKeysOf } from "../../test/fakeRelay";
import { disconnect } from "./client";
import { groupMessageId } from "./groups/payload";
import { sendGroupMessage } from "./groups/send";
import { fetchDevices } from "./linkedDevices";
import { cancelOutboxScheduler, directJob, flushOutbox } from "./outbox";
import { avatarSentTo, type OutgoingMessage, sendMessage } from "./send";
import { sendSelfCopy } from "./sending/selfCopies";
import { saveSessionState } from "./sessions";

const relays = vi.hoisted(() => ({
  /** Undefined while the mailbox socket isn't logged in. */
  mailbox: undefined as undefined | ((envelope: WireEnvelope) => MailboxAck | null),
  foreign: (_envelope: WireEnvelope): MailboxAck | null => null,
}));
vi.mock("./mailboxSocket", async (original) => ({
  ...(await original<typeof import("./mailboxSocket")>()),
  isMailboxAuthed: () => relays.mailbox !== undefined,
  waitForMailboxLogin: async () => {},
  sendViaMailbox: async (envelope: WireEnvelope) => relays.mailbox?.(envelope) ?? null,
}));
vi.mock("@/net/foreignRelays", async (original) => ({
  ...(await original<typeof import("@/net/foreignRelays")>()),
  foreignRelayHttp: async (_: unknown, path: string) => ({
    status: 200,
    body: JSON.stringify(preKeysOf(path.split("/").at(-1))),
  }),
  sendViaForeignRelay: async (_: unknown, envelope: WireEnvelope) => relays.foreign(envelope),
}));
vi.mock("./sending/selfCopies", async (original) => ({
  ...(await original<typeof import("./sending/selfCopies")>()),
  sendSelfCopy: vi.fn(async () => {}),
}));

let me: Identity;
let ana: Contact;

beforeAll(async () => {
  await vault.unlock("self");
  me = createIdentity();
  useIdentity.setState({ identity: me, displayName: "Me", avatarImage: "fox", status: "ready" });
});
beforeEach(async () => {
  await withDb((db) =>
    db.execute("DELETE FROM outbox; DELETE FROM messages; DELETE FROM contacts"),
  );
  resetMessages();
  avatarSentTo().clear();
  vi.mocked(sendSelfCopy).mockClear();
  relays.mailbox = undefined;
  ana = await addPeer();
});
afterEach(() => {
  cancelOutboxScheduler();
  goOffline();
  usePreferences.setState({ duressActive: false });
});

const send = (plaintext: string, fields: Partial<OutgoingMessage> = {}, to = ana) =>
  sendMessage({
    identity: me,
    recipientOrvelId: to.orvelId,
    recipientPublicKey: fromB64(to.publicKeyB64),
    plaintext,
    messageId: plaintext,
    ...fields,
  });
const statusOf = async (id: string) => (await getMessage(id))?.deliveryStatus;
const queuedPayloads = async () =>
  (await loadOutboxJobs()).map(({ payload }) => JSON.parse(payload) as Record<string, unknown>);

/** The relay says that a desktop is linked. */
async function linkDesktop(): Promise<void> {
  logInToFakeRelay(() => ({ ok: true, devices: [{ id: "desktop" }] }));
  await fetchDevices(me);
}

/** As the receiving side does it once a message of the peer has been read in the session. */
async function peerAnswers({ orvelId }: Contact): Promise<void> {
  const stored = await loadRatchetSession(orvelId);
  const { x3dhInit: _, ...session } = reviveRatchetState(stored ?? "", "self");
  await saveSessionState(orvelId, session);
}

test("a text on an open connection costs one round trip", async () => {
  const { socket, envelopes } = logInToFakeRelay();
  await send("first");
  const before = socket.sent.length;
  await send("second", { expiresAt: Date.now() + 3_600_000 });
  expect(
    socket.sent.slice(before).filter(({ payload }) => payload.to === ana.orvelId),
  ).toHaveLength(1);
  expect(envelopes().find(({ id }) => id === "second")?.ephemeralTtl).toBeGreaterThan(3_500_000);
  expect(await statusOf("second")).toBe("sent");
  expect(await loadOutboxJobs()).toEqual([]);
});

test("what is written offline waits, and goes out after the login", async () => {
  await send("offline");
  expect(await statusOf("offline")).toBe("pending");
  const { envelopes } = logInToFakeRelay();
  await flushOutbox(me);
  expect(envelopes().map(({ id }) => id)).toEqual(["offline"]);
  expect(await statusOf("offline")).toBe("sent");
});

test("a text too long for an envelope fails at once, offline too", async () => {
  const endless = "x".repeat(3_200_000);
  const sendAs = (messageId: string) => send(endless, { messageId });
  await expect(sendAs("offline")).rejects.toThrow("payload too large");
  logInToFakeRelay();
  await expect(sendAs("online")).rejects.toThrow("payload too large");
  expect([await statusOf("offline"), await statusOf("online")]).toEqual(["failed", "failed"]);
  expect(await loadOutboxJobs()).toEqual([]);
});

test("a message is stored together with the job that sends it, or not at all", async () => {
  const { envelopes } = logInToFakeRelay();
  await withDb((db) => db.execute("ALTER TABLE outbox RENAME TO broken"));
  await expect(send("lost")).rejects.toThrow("outbox");
  await withDb((db) => db.execute("ALTER TABLE broken RENAME TO outbox"));
  expect(await getMessage("lost")).toBeNull();
  expect(envelopes()).toEqual([]);
});

test("a refusal reaches the caller, and the message stays queued", async () => {
  logInToFakeRelay(() => ({ ok: false, error: "busy" }));
  await expect(send("refused")).rejects.toThrow("busy");
  expect(await statusOf("refused")).toBe("pending");
  expect(await loadOutboxJobs()).toMatchObject([{ msgId: "refused", attempts: 1 }]);
});

test("so does a relay that never answers", async () => {
  const { envelopes } = logInToFakeRelay();
  await send("first");
  const silent = logInToFakeRelay(() => undefined);
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const sending = expect(send("unheard")).rejects.toThrow("operation has timed out");
  await vi.waitFor(() => expect(silent.envelopes()).toHaveLength(1));
  await vi.advanceTimersByTimeAsync(10_000);
  await sending;
  vi.useRealTimers();
  expect(envelopes()).not.toHaveLength(0);
  expect(await loadOutboxJobs()).toMatchObject([{ msgId: "unheard", attempts: 1 }]);
});

test("one call of the key store that hangs holds up a chat for seconds, and not for good", async () => {
  const { envelopes } = logInToFakeRelay();
  await setContactDeliveryToken(ana.orvelId, "token");
  await send("first");
  await peerAnswers(ana);
  const hanging = vi.spyOn(secureStore, "getItem").mockReturnValueOnce(new Promise(() => {}));
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const sending = Promise.allSettled([send("held up"), send("behind it")]);
  await vi.waitFor(() => expect(hanging).toHaveBeenCalled());
  await vi.advanceTimersByTimeAsync(5_000);
  vi.useRealTimers();
  await sending;
  hanging.mockRestore();
  await send("later");
  expect(envelopes().map(({ id }) => id)).toEqual(["first", "held up", "behind it", "later"]);
});

test("texts written at once leave in that order, however long one takes to prepare", async () => {
  const texts = ["one", "two", "three", "four"]; // the first one brings the photo
  const { envelopes } = logInToFakeRelay();
  await Promise.all(texts.map((text) => send(text)));
  expect(envelopes().map(({ id }) => id)).toEqual(texts);
});

test("the payload tells who writes, and shows the photo once a connection", async () => {
  await send("one", { replyToId: "quoted" });
  await send("two", { expiresAt: 5 });
  const [one, two] = await queuedPayloads();
  expect(one).toEqual({
    type: "direct_msg",
    text: "one",
    senderName: "Me",
    senderColor: useIdentity.getState().avatarColor,
    senderStatus: "",
    senderImage: "fox",
    replyToId: "quoted",
    expiresAt: null,
  });
  expect(two).toMatchObject({ senderImage: null, expiresAt: 5 });
  expect(two).not.toHaveProperty("senderImageCleared");
  disconnect();
  await send("three");
  expect((await queuedPayloads())[2]).toMatchObject({ text: "three", senderImage: "fox" });
});

test("the time of a text begins when a relay has it, and ends here when it does there", async () => {
  await useMessages.getState().setChatEphemeralTimer(ana.orvelId, 30);
  await linkDesktop();
  let isBusy = true;
  const { envelopes } = logInToFakeRelay(() => ({ ok: !isBusy }));
  await expect(send("one")).rejects.toThrow();
  expect((await getMessage("one"))?.expiresAt).toBeNull();
  isBusy = false;
  const sentAt = Date.now();
  await send("two");
  expect(envelopes().map(({ ephemeralTtl = 0 }) => Math.round(ephemeralTtl / 1000))).toEqual([
    30, 30, 30,
  ]);
  const { expiresAt } = JSON.parse(vi.mocked(sendSelfCopy).mock.calls[1]?.[4] ?? "");
  expect(expiresAt).toBeGreaterThan(sentAt + 25_000);
  expect(await getMessage("two")).toMatchObject({ expiresAt, deliveryStatus: "sent" });
  const { byChat, previews } = useMessages.getState();
  expect([byChat[ana.orvelId]?.[1], previews[ana.orvelId]]).toMatchObject([
    { expiresAt },
    { expiresAt },
  ]);
});

test("in duress mode a message ends with its bubble", async () => {
  const { socket } = logInToFakeRelay();
  usePreferences.setState({ duressActive: true });
  await send("decoy");
  const shown = useMessages.getState().byChat[ana.orvelId];
  expect(shown).toMatchObject([{ id: "decoy" }]);
  usePreferences.setState({ duressActive: false });
  expect(socket.sent).toEqual([]);
  expect(await loadOutboxJobs()).toEqual([]);
  expect(await getMessage("decoy")).toBeNull();
});

test("zero trust refuses before anything is shown or sent", async () => {
  const { socket } = logInToFakeRelay();
  await useContacts.getState().setZeroTrust(ana.orvelId, true);
  useContacts.getState().noteDirectoryKey(ana.orvelId, "another key");
  await expect(send("blocked")).rejects.toThrow("zero_trust_blocked");
  expect(await getMessage("blocked")).toBeNull();
  expect(socket.sent).toEqual([]);
  expect(await loadOutboxJobs()).toEqual([]);
});

test("what is of no use later is never queued", async () => {
  const signal = { type: "call_signal", transient: true, skipLocalAppend: true } as const;
  await expect(send("ring", signal)).rejects.toThrow("offline");
  logInToFakeRelay(() => ({ ok: false, error: "busy" }));
  const typing = { type: "typing", skipLocalAppend: true } as const;
  await expect(send("{}", typing)).rejects.toThrow("busy");
  expect(await loadOutboxJobs()).toEqual([]);
});

test("a linked desktop gets what has left, also after a wait, and nothing twice", async () => {
  await send("queued");
  await linkDesktop();
  const { socket } = logInToFakeRelay();
  await send("{}", { type: "msg_delete", skipLocalAppend: true });
  await send("[viewonce]", { expiresAt: Date.now() + 3000 });
  await enqueueOutboxJob(directJob("queued", ana, "{}")); // the peer may have lost it
  await flushOutbox(me);
  const copyOf = (id: string, options: object) => [
    ...[socket, me, ana.orvelId, id],
    ...[expect.stringContaining(`"text":"${id}"`), options],
  ];
  expect(vi.mocked(sendSelfCopy).mock.calls).toEqual([
    copyOf("queued", { viewOnce: false, ephemeralSeconds: 0 }),
    copyOf("[viewonce]", { viewOnce: true, ephemeralSeconds: 3 }),
  ]);
});

test("a contact with a notification key gets a preview, except of silent messages", async () => {
  const ben = await addPeer({ caps: [notifyCapFor(nacl.box.keyPair().publicKey)] });
  const { envelopes } = logInToFakeRelay();
  await send("hello", {}, ben);
  await send("[]", { type: "read_receipt", skipLocalAppend: true }, ben);
  const previews = envelopes().map(({ np, wakeHint }) => [np?.length, wakeHint]);
  expect(previews).toEqual([
    [NP_B64_LENGTH, undefined],
    [undefined, "silent"],
  ]);
});

describe("the form and the way of an envelope", () => {
  test("a known token counts once the peer has answered", async () => {
    await setContactDeliveryToken(ana.orvelId, "token");
    const { envelopes } = logInToFakeRelay();
    await send("opening");
    await send("opening still");
    await peerAnswers(ana);
    await send("answered");
    const forms = envelopes().map(({ event, deliveryToken }) => [event, deliveryToken]);
    expect(forms).toEqual([
      ["envelope", undefined],
      ["envelope", undefined],
      ["envelope:v2", "token"],
    ]);
  });

  test("a token that the relay refuses is forgotten, and the text goes at once without it", async () => {
    await setContactDeliveryToken(ana.orvelId, "of a lost phone");
    const { envelopes } = logInToFakeRelay((envelope) =>
      envelope.deliveryToken ? { ok: false, error: "bad_delivery_token" } : { ok: true },
    );
    await send("opening");
    await peerAnswers(ana);
    await send("refused once");
    expect(await statusOf("refused once")).toBe("sent");
    await send("next");
    expect(envelopes().map(({ event, id }) => [event, id])).toEqual([
      ["envelope", "opening"],
      ["envelope:v2", "refused once"],
      ["envelope", "refused once"],
      ["envelope", "next"],
    ]);
  });

  test("who has got a text by name has to be woken for it, until one comes to the mailbox", async () => {
    const isToBeWoken = async () => (await loadWakeUps()).has(ana.orvelId);
    const receipt = { type: "read_receipt", skipLocalAppend: true } as const;
    logInToFakeRelay();
    await send("[]", receipt);
    expect(await isToBeWoken()).toBe(false);
    await send("by name");
    expect(await isToBeWoken()).toBe(true);

    await setContactMailboxRoot(ana.orvelId, toB64(new Uint8Array(32)));
    relays.mailbox = () => ({ ok: true });
    await send("[1]", receipt);
    expect(await isToBeWoken()).toBe(true);
    await send("to the mailbox");
    expect(await isToBeWoken()).toBe(false);
  });

  test("who has to be woken for a group's text is read once for each member, not all for each", async () => {
    const ids: string[] = [];
    for (let i = 0; i < 12; i++) ids.push((await addPeer()).orvelId);
    const members = [me.orvelId, ...ids];
    await saveGroup({ id: "group_pie", name: "Pie", members, createdAt: 1, adminId: me.orvelId });
    relays.mailbox = () => ({ ok: true });
    logInToFakeRelay();
    let read = 0;
    setFault("sqlite.all", async (work) => {
      const rows = await work();
      const isToWake = (row: object) => Object.keys(row).join() === "orvel_id,sent_at";
      if (Array.isArray(rows)) read += rows.filter(isToWake).length;
      return rows;
    });
    onTestFinished(() => setFault("sqlite.all", null));
    await sendGroupMessage({ identity: me, groupId: "group_pie", plaintext: "hello" });
    await flushOutbox(me);
    await vi.waitFor(() => expect(read).toBeGreaterThanOrEqual(ids.length));
    expect(read).toBeLessThanOrEqual(3 * ids.length); // when it is planned, and maybe when it is done
  });

  test("a text goes to the mailbox of the day, and by name after three minutes in vain", async () => {
    const ben = await addPeer({ caps: [CAP_INNER_IDS] });
    await setContactMailboxRoot(ben.orvelId, toB64(new Uint8Array(32)));
    const put: WireEnvelope[] = [];
    relays.mailbox = (envelope) => {
      put.push(envelope);
      return envelope.id === "kept" ? { ok: true, delivered: false } : null;
    };
    const { envelopes } = logInToFakeRelay();
    await send("kept", {}, ben);
    await expect(send("unheard", {}, ben)).rejects.toThrow("no_mailbox");
    await expect(send("behind it", {}, ben)).rejects.toThrow("no_mailbox");
    const to = await getContactCurrentMailboxId(ben.orvelId, Date.now());
    expect(put).toMatchObject([
      { id: "kept", to },
      { id: "unheard", to },
      { id: "unheard", to },
    ]);
    expect(envelopes()).toEqual([]);

    const call = { type: "call_signal", transient: true, skipLocalAppend: true } as const;
    await send("ring", call, ben);
    expect(envelopes()).toHaveLength(1);

    vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 3 * 60_000 });
    await flushOutbox(me);
    vi.useRealTimers();
    expect(await loadOutboxJobs()).toEqual([]);
    const byName = envelopes();
    expect(byName.map((envelope) => envelope.to)).toEqual(
      [ben, ben, ben].map((one) => one.orvelId),
    );
    const told = new Set(put.flatMap(({ id, ciphertext }) => [id, ciphertext]));
    expect(byName.filter(({ id, ciphertext }) => told.has(id) || told.has(ciphertext))).toEqual([]);
  });

  test("what a relay has refused by name tells it no mailbox, also after the app has ended", async () => {
    const ben = await addPeer({ caps: [CAP_INNER_IDS] });
    const { envelopes } = logInToFakeRelay(() => ({ ok: false, error: "busy" }));
    await expect(send("named", {}, ben)).rejects.toThrow("busy");
    expect(envelopes()).toMatchObject([{ id: "named", to: ben.orvelId }]);

    vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 60_000 });
    forgetProfile("self"); // as a new process
    endEarlierWork();
    await setContactMailboxRoot(ben.orvelId, toB64(new Uint8Array(32)));
    const put: WireEnvelope[] = [];
    relays.mailbox = (envelope) => {
      put.push(envelope);
      return { ok: true };
    };
    await flushOutbox(me);
    vi.useRealTimers();
    expect(put).toHaveLength(1);
    expect(put[0]?.id).not.toBe("named");
  });

  test("no member of a group can tell a relay whose mailboxes the others have", async () => {
    const ben = await addPeer({ caps: [CAP_INNER_IDS] });
    await setContactMailboxRoot(ben.orvelId, toB64(new Uint8Array(32)));
    const put: WireEnvelope[] = [];
    relays.mailbox = (envelope) => {
      put.push(envelope);
      return { ok: true };
    };
    logInToFakeRelay();
    const members = [me.orvelId, ben.orvelId];
    await saveGroup({ id: "group_tea", name: "Tea", members, createdAt: 1, adminId: me.orvelId });
    const text = { identity: me, groupId: "group_tea", plaintext: "hello", bubbleId: "hello" };
    await sendGroupMessage(text);
    await flushOutbox(me);
    expect(put).toHaveLength(1);
    // The next text tells all members the id of this one's bubble.
    expect(put[0]?.id).not.toBe(groupMessageId("hello", ben.orvelId));
  });

  test("a contact on another relay is served there alone", async () => {
    const ben = await addPeer({ relayOnion: SELF_HOSTED_ONION });
    const { socket } = logInToFakeRelay();
    await expect(send("early", {}, ben)).rejects.toThrow("foreign_contact_mailbox_root_missing");
    await setContactMailboxRoot(ben.orvelId, toB64(new Uint8Array(32)));
    await expect(send("unheard", {}, ben)).rejects.toThrow("foreign_relay_unreachable");
    const put: WireEnvelope[] = [];
    relays.foreign = (envelope) => {
      put.push(envelope);
      return { ok: true };
    };
    const mailbox = () => getContactCurrentMailboxId(ben.orvelId, Date.now());
    const before = await mailbox(); // a day may end meanwhile
    await send("heard", { wakeHint: "call" }, ben);
    const mailboxes = [before, await mailbox()];
    expect(put).toMatchObject([
      { id: "early" },
      { id: "unheard" },
      { id: "heard", wakeHint: "call" },
    ]);
    expect(mailboxes).toEqual(expect.arrayContaining(put.map((envelope) => envelope.to)));
    expect(socket.sent.filter(({ payload }) => payload.to === ben.orvelId)).toEqual([]);
  });
});
