import { afterEach, beforeAll, beforeEach, describe, expect, test, vi } from "vitest";
import { createIdentity, type Identity } from "@/crypto/identity";
import { UploadUnansweredError } from "@/crypto/media";
import { randomUuid } from "@/crypto/uuid";
import { vault } from "@/crypto/vault";
import {
  findUnneededStaged,
  getMessage,
  getScheduled,
  loadAllScheduled,
  saveContact,
  saveGroup,
  saveScheduled,
  withDb,
} from "@/db/local";
import { learnRelayTime } from "@/net/relayClock";
import { moveApp } from "@/platform/appState/index.node";
import { files } from "@/platform/files";
import { withPickingGuard } from "@/platform/pickers/picking";
import { lookAtClock } from "@/platform/time/timers";
import { openChannelToPost } from "@/store/channels/scheduledPosts";
import { useContacts } from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import { resetMessages, useMessages } from "@/store/messages";
import { DEFAULT_POST_OPTIONS, useScheduledMessages } from "@/store/scheduledMessages";
import type { Contact } from "@/types/contact";
import type { WireEnvelope } from "@/types/wire";
import { mediaDirectory, mediaFilesFor } from "@/utils/mediaPaths";
import { addPeer, goOffline, logInToFakeRelay } from "../../../test/fakeRelay";
import { isPollOfOther } from "../groups/pollIds";
import { sendPostToGroup } from "../groups/send";
import { cancelOutboxScheduler } from "../outbox";
import { planNextRun, sendDueMessages } from "./due";
import { nextWeeklyTime } from "./settle";

const uploads = vi.hoisted(() => ({ failure: null as Error | null }));

vi.mock("@/crypto/media", async (original) => {
  const media = await original<typeof import("@/crypto/media")>();
  return {
    ...media,
    /** Keeps its copy, as for a relay that takes everything. */
    encryptAndUploadMedia: async (file: string) => {
      if (uploads.failure) throw uploads.failure;
      const uri = media.formatBlobUri(randomUuid(), "key", "nonce");
      await files.copy(file, (await mediaFilesFor(uri))[0] ?? "");
      return uri;
    },
  };
});

vi.mock("../groups/send", async (original) => ({
  ...(await original<typeof import("../groups/send")>()),
  sendPostToGroup: vi.fn(),
}));
vi.mock("@/store/channels/scheduledPosts", () => ({ openChannelToPost: vi.fn() }));

type Channel = Awaited<ReturnType<typeof openChannelToPost>>;
const followChannel = (open: (id: string) => Promise<object>): void =>
  void vi.mocked(openChannelToPost).mockImplementation(async (id) => (await open(id)) as Channel);

const MINUTE_MS = 60_000;
const NOON = new Date(2026, 2, 26, 12).getTime();

let me: Identity;
let ana: Contact;

beforeAll(async () => {
  await vault.unlock("self");
  me = createIdentity();
});
beforeEach(async () => {
  vi.useFakeTimers({ toFake: ["Date"], now: NOON });
  await withDb((db) =>
    db.execute("DELETE FROM scheduled_messages; DELETE FROM messages; DELETE FROM contacts"),
  );
  resetMessages();
  useIdentity.setState({ identity: me, status: "ready" });
  await useScheduledMessages.getState().loadPending();
  ana = await addPeer();
});
afterEach(() => {
  cancelOutboxScheduler();
  goOffline();
  uploads.failure = null;
  vi.useRealTimers();
});

const scheduled = () => useScheduledMessages.getState();
const row = (at = 0) => scheduled().scheduled[at];
const pass = (ms: number) => vi.setSystemTime(Date.now() + ms);

const schedule = (plaintext: string, inMs = MINUTE_MS, to = ana) =>
  scheduled().scheduleMessage({
    identity: me,
    recipientOrvelId: to.orvelId,
    recipientPublicKeyB64: to.publicKeyB64,
    plaintext,
    sendAt: Date.now() + inMs,
  });

async function runAfter(ms: number): Promise<void> {
  pass(ms);
  await sendDueMessages();
}

describe("a text", () => {
  test("leaves when it is due, as any other, and is kept in its chat alone", async () => {
    const { envelopes } = logInToFakeRelay();
    await useMessages.getState().setChatEphemeralTimer(ana.orvelId, 60);
    await schedule("good morning");
    const id = row()?.id ?? "";
    expect(JSON.stringify(await getScheduled(id))).not.toContain("good morning");
    await runAfter(MINUTE_MS - 1);
    expect(envelopes()).toEqual([]);

    await runAfter(1);
    await runAfter(MINUTE_MS);
    expect(envelopes()).toMatchObject([{ id, to: ana.orvelId, ephemeralTtl: 60_000 }]);
    expect(await getMessage(id)).toMatchObject({
      body: "good morning",
      deliveryStatus: "sent",
      expiresAt: NOON + 2 * MINUTE_MS,
    });
    expect(row()?.status).toBe("sent");
    expect(await getScheduled(id)).toMatchObject({ status: "sent", postMeta: undefined });
    await useMessages.getState().setChatEphemeralTimer(ana.orvelId, 0);
  });

  test("waits for a connection, and a minute after each time-out", async () => {
    logInToFakeRelay();
    await schedule("late");
    goOffline();
    await runAfter(MINUTE_MS);
    const { envelopes } = logInToFakeRelay(() => {
      throw new Error("operation has timed out");
    });
    await sendDueMessages();
    await runAfter(10_000);
    expect(envelopes()).toHaveLength(1);
    for (let i = 0; i < 5; i++) await runAfter(MINUTE_MS);
    expect(envelopes()).toHaveLength(6);
    expect(row()).toMatchObject({ status: "pending", retryCount: 0 });

    const { envelopes: later } = logInToFakeRelay();
    await runAfter(MINUTE_MS);
    expect(later()).toMatchObject([{ id: row()?.id }]);
  });

  test("goes out though the clock was a day ahead when others were tried", async () => {
    logInToFakeRelay(() => {
      throw new Error("operation has timed out");
    });
    await schedule("tried under the wrong date");
    await runAfter(1440 * MINUTE_MS);
    const { envelopes } = logInToFakeRelay();
    pass(-1440 * MINUTE_MS + 2 * MINUTE_MS);
    planNextRun();
    await vi.waitFor(() => expect(envelopes()).toHaveLength(1));
  });

  test.each([
    ["that may have arrived stands in its chat", "time-out", 1],
    ["that was refused doesn't", "refusal", 0],
    ["that found no way to its relay doesn't", "no way", 0],
  ])("that is cancelled and %s", async (_, answer, count) => {
    logInToFakeRelay(() => {
      if (answer === "refusal") return { ok: false, error: "busy" };
      throw new Error("operation has timed out");
    });
    await schedule("see you");
    if (answer === "no way") {
      await saveContact({ ...ana, relayOnion: `${"a".repeat(56)}.onion` });
      await useContacts.getState().hydrate();
    }
    const id = row()?.id ?? "";
    await runAfter(MINUTE_MS);
    await scheduled().cancelScheduled(id);
    expect(await getScheduled(id)).toBeNull();
    expect(useMessages.getState().byChat[ana.orvelId] ?? []).toHaveLength(count);
    expect((await getMessage(id))?.body).toBe(count ? "see you" : undefined);
  });

  test("fails with the third refusal, and can be sent again from its chat", async () => {
    logInToFakeRelay(() => ({ ok: false, error: "busy" }));
    await schedule("refused");
    await schedule("the next one");
    const counts: unknown[] = [];
    for (let i = 0; i < 3; i++) {
      await runAfter(MINUTE_MS);
      counts.push([row()?.status, row()?.retryCount, row(1)?.retryCount]);
    }
    expect(counts).toEqual([
      ["pending", 1, 0],
      ["pending", 2, 0],
      ["failed", 3, 0],
    ]);
    expect(await getScheduled(row()?.id ?? "")).toMatchObject({ status: "failed", retryCount: 3 });
    expect(await getMessage(row()?.id ?? "")).toMatchObject({
      body: "refused",
      deliveryStatus: "failed",
    });
  });

  test.each([
    ["is gone", async () => useContacts.getState().forgetContact(ana.orvelId)],
    ["is blocked", async () => useContacts.getState().setBlocked(ana.orvelId, true)],
    ["is a request", async () => saveContact({ ...ana, pending: true })],
  ])("fails for someone who %s", async (_, change) => {
    const { envelopes } = logInToFakeRelay();
    await schedule("nothing for you");
    await change();
    await useContacts.getState().hydrate();
    const before = envelopes().length;
    await runAfter(MINUTE_MS);
    expect(row()).toMatchObject({ status: "failed", retryCount: 0 });
    expect(envelopes()).toHaveLength(before);
  });

  test("for someone who is blocked by then stays in its chat, as failed", async () => {
    logInToFakeRelay();
    await schedule("happy birthday");
    await useContacts.getState().setBlocked(ana.orvelId, true);
    await runAfter(MINUTE_MS);
    expect(await getMessage(row()?.id ?? "")).toMatchObject({
      body: "happy birthday",
      deliveryStatus: "failed",
    });
  });

  test("waits while a changed key isn't trusted, though the app has just started", async () => {
    const { envelopes } = logInToFakeRelay();
    await schedule("for your eyes only");
    await useContacts.getState().setZeroTrust(ana.orvelId, true);
    const checkKey = vi.fn(async () => {
      useContacts.getState().noteDirectoryKey(ana.orvelId, "another key");
      return "another key";
    });
    useContacts.setState({ checkKey });
    await runAfter(MINUTE_MS);
    expect(checkKey).toHaveBeenCalled();
    expect(row()).toMatchObject({ status: "pending", retryCount: 0 });
    expect(envelopes()).toEqual([]);

    useContacts.getState().noteDirectoryKey(ana.orvelId, ana.publicKeyB64);
    useContacts.setState({ checkKey: async () => null });
    await runAfter(MINUTE_MS);
    expect(envelopes()).toHaveLength(1);
  });

  test("that can't be opened any more leaves in the envelope from before", async () => {
    const { envelopes } = logInToFakeRelay();
    await schedule("one");
    const stored = await getScheduled(row()?.id ?? "");
    if (stored) await saveScheduled({ ...stored, postMeta: undefined });
    await runAfter(MINUTE_MS);
    expect(envelopes()).toMatchObject([JSON.parse(stored?.encryptedPayload ?? "")]);
    expect(row()?.status).toBe("sent");
  });

  test("that is cancelled while others leave stays here", async () => {
    const cancelled: Promise<void>[] = [];
    const { envelopes } = logInToFakeRelay((envelope: WireEnvelope) => {
      if (envelope.id === row(0)?.id) cancelled.push(scheduled().cancelScheduled(row(1)?.id ?? ""));
      return { ok: true };
    });
    await schedule("meant");
    await schedule("regretted");
    await runAfter(MINUTE_MS);
    await Promise.all(cancelled);
    expect(envelopes()).toHaveLength(1);
    expect(await loadAllScheduled()).toHaveLength(1);
  });

  test("that is cancelled while its recipient's key is checked stays here, and holds up no other", async () => {
    const { envelopes } = logInToFakeRelay();
    await schedule("regretted");
    await schedule("meant");
    const [regretted, meant] = scheduled().scheduled.map(({ id }) => id);
    await useContacts.getState().setZeroTrust(ana.orvelId, true);
    useContacts.setState({
      checkKey: async () => {
        await scheduled().cancelScheduled(regretted ?? "");
        return null;
      },
    });
    await runAfter(MINUTE_MS);
    expect(envelopes().map(({ id }) => id)).toEqual([meant]);
    expect(await getMessage(regretted ?? "")).toBeNull();
  });

  test("can't be scheduled for a stranger, nor a first one offline", async () => {
    await expect(schedule("first")).rejects.toThrow("first_message_offline");
    logInToFakeRelay();
    await expect(schedule("hi", 1, { ...ana, orvelId: "ABC-DEFG-HJKM" })).rejects.toThrow(
      "contact_not_found",
    );
    expect(scheduled().scheduled).toEqual([]);
  });
});

describe("a group's post", () => {
  const groupId = "group_abcdefghi";
  const sent: Partial<Parameters<typeof sendPostToGroup>[0]>[] = [];
  let isBroken = false;

  async function stage(name: string): Promise<string> {
    const path = `${files.documentDirectory}scheduledposts/${name}`;
    await files.writeBytes(path, new Uint8Array([1, 2, 3]));
    return path;
  }
  const exists = async (path: string) => (await files.info(path)).exists;

  beforeEach(async () => {
    sent.length = 0;
    isBroken = false;
    vi.mocked(sendPostToGroup).mockImplementation(async (part) => {
      if (isBroken && sent.length % 2 === 1) {
        isBroken = false;
        throw new Error("storage full");
      }
      sent.push(part);
    });
    const members = [me.orvelId, ana.orvelId];
    await saveGroup({ id: groupId, name: "G", members, createdAt: 1, adminId: me.orvelId });
  });

  test("goes out in parts, and whole again under the same ids after a failure", async () => {
    const imagePath = await stage("picture.jpg");
    await scheduled().scheduleGroupPost({
      groupId,
      plaintext: "news",
      sendAt: NOON,
      options: {
        ...DEFAULT_POST_OPTIONS,
        notify: false,
        imagePath,
        linkUrl: "https://a.b",
        poll: { question: "Well?", options: ["yes", "no"] },
      },
    });
    logInToFakeRelay();
    isBroken = true;
    await sendDueMessages();
    expect(row()).toMatchObject({ status: "pending", retryCount: 1 });
    expect(await exists(imagePath)).toBe(true);
    await runAfter(MINUTE_MS);
    expect(row()?.status).toBe("sent");
    expect(await exists(imagePath)).toBe(false);
    const image = "data:image/jpeg;base64,AQID";
    const post = { text: `[image:${image}][post:gs]news\n\nhttps://a.b`, mediaUri: image };
    expect(sent).toMatchObject([
      post,
      post,
      { text: "[poll:Well?|yes|no]", msgType: "poll", mediaUri: null, silent: true },
    ]);
    expect(sent[1]?.bubbleId).toBe(sent[0]?.bubbleId);
    expect(sent[2]?.bubbleId).not.toBe(sent[0]?.bubbleId);
    expect(isPollOfOther(sent[2]?.bubbleId ?? "", ana.orvelId)).toBe(true);
  });

  test("whose file takes long holds up nothing that comes due meanwhile", async () => {
    const { envelopes } = logInToFakeRelay();
    let endUpload = () => {};
    const upload = new Promise<void>((resolve) => {
      endUpload = resolve;
    });
    vi.mocked(sendPostToGroup).mockImplementation(() => upload);
    await scheduled().scheduleGroupPost({ groupId, plaintext: "large", sendAt: NOON });
    await schedule("at noon and a minute");
    const calls = vi.mocked(sendPostToGroup).mock.calls.length;
    const running = sendDueMessages();
    await vi.waitFor(() => expect(sendPostToGroup).toHaveBeenCalledTimes(calls + 1));
    pass(MINUTE_MS);
    lookAtClock();
    await vi.waitFor(() => expect(envelopes()).toHaveLength(1)).finally(endUpload);
    await running;
    await sendDueMessages();
    expect(scheduled().scheduled.map(({ status }) => status)).toEqual(["sent", "sent"]);
    expect(sendPostToGroup).toHaveBeenCalledTimes(calls + 1);
  });

  test("waits for its file as long as nobody answers, and holds up no other", async () => {
    const filePath = await stage("plan.pdf");
    const options = { ...DEFAULT_POST_OPTIONS, filePath };
    await scheduled().scheduleGroupPost({ groupId, plaintext: "first", sendAt: NOON, options });
    await scheduled().scheduleGroupPost({ groupId, plaintext: "second", sendAt: NOON });
    logInToFakeRelay();
    uploads.failure = new UploadUnansweredError("upload_http_503");
    await sendDueMessages();
    for (let i = 0; i < 4; i++) await runAfter(MINUTE_MS);
    expect(sent.map(({ text }) => text)).toEqual(["[post:g]second"]);
    expect(row()).toMatchObject({ status: "pending", retryCount: 0 });
    uploads.failure = null;
    await runAfter(MINUTE_MS);
    expect(row()?.status).toBe("sent");
    expect(sent).toHaveLength(3);
    await files.remove(mediaDirectory());
  });

  test("whose file the relay refuses three times stays, with its file", async () => {
    const filePath = await stage("plan.pdf");
    const options = { ...DEFAULT_POST_OPTIONS, filePath, repeatWeekly: true };
    await scheduled().scheduleGroupPost({ groupId, plaintext: "hi", sendAt: NOON, options });
    logInToFakeRelay();
    uploads.failure = new Error("upload_http_403");
    await sendDueMessages();
    for (let i = 0; i < 2; i++) await runAfter(MINUTE_MS);
    expect(row()?.status).toBe("failed");
    expect(await findUnneededStaged([filePath])).toEqual([]);
  });

  test("is repeated every week, with ids and files for each, until the rights are gone", async () => {
    const imagePath = await stage("weekly.jpg");
    const options = { ...DEFAULT_POST_OPTIONS, repeatWeekly: true, imagePath };
    await scheduled().scheduleGroupPost({ groupId, plaintext: "hi", sendAt: NOON, options });
    await sendDueMessages();
    const next = new Date(2026, 3, 2, 12).getTime();
    expect(row()).toMatchObject({ status: "pending", sendAt: next, retryCount: 0 });
    expect(await exists(imagePath)).toBe(true);
    vi.setSystemTime(next);
    await sendDueMessages();
    expect(new Set(sent.map(({ bubbleId }) => bubbleId)).size).toBe(2);

    await saveGroup({ id: groupId, name: "G", members: [], createdAt: 1, adminId: ana.orvelId });
    vi.setSystemTime(new Date(2026, 3, 9, 12));
    await sendDueMessages();
    expect(row()).toMatchObject({ status: "failed", retryCount: 0 });
    await scheduled().cancelScheduled(row()?.id ?? "");
    expect(await exists(imagePath)).toBe(false);
    expect(await loadAllScheduled()).toEqual([]);
  });

  test("leaves out no week because the clock is weeks ahead", async () => {
    const relaySays = (now: number) =>
      learnRelayTime(JSON.stringify({ error: "stale_signature", now }));
    relaySays(NOON);
    const options = { ...DEFAULT_POST_OPTIONS, repeatWeekly: true };
    await scheduled().scheduleGroupPost({ groupId, plaintext: "hi", sendAt: NOON, options });
    pass(15 * 1440 * MINUTE_MS);
    relaySays(NOON);
    await sendDueMessages();
    relaySays(Date.now());
    expect(sent).toHaveLength(1);
    expect(row()?.sendAt).toBe(new Date(2026, 3, 2, 12).getTime());
  });

  test("fails at once for a moderator who is out of the group, and uploads nothing", async () => {
    const moderators = [me.orvelId]; // another admin has removed them: roles are the owner's to take
    const group = { id: groupId, name: "G", members: [], createdAt: 1, adminId: ana.orvelId };
    await saveGroup({ ...group, moderators, removed: true });
    logInToFakeRelay();
    const options = { ...DEFAULT_POST_OPTIONS, filePath: await stage("plan.pdf") };
    const before = await files.list(mediaDirectory());
    await scheduled().scheduleGroupPost({ groupId, plaintext: "hi", sendAt: NOON, options });
    await sendDueMessages();
    expect(row()).toMatchObject({ status: "failed", retryCount: 0 });
    expect(await files.list(mediaDirectory())).toEqual(before);
  });

  test("keeps its weekday and time of day, and skips the weeks that have passed", () => {
    const monday = new Date(2026, 2, 23, 9);
    const later = new Date(nextWeeklyTime(monday.getTime(), new Date(2026, 10, 4).getTime()));
    expect(later).toEqual(new Date(2026, 10, 9, 9));
  });

  test("that is changed while its file is read goes out as it is now, and once", async () => {
    const imagePath = await stage("slow.jpg");
    const post = { groupId, sendAt: NOON };
    const options = { ...DEFAULT_POST_OPTIONS, imagePath };
    await scheduled().scheduleGroupPost({ ...post, plaintext: "old", options });
    const read = vi.spyOn(files, "readBytes").mockImplementationOnce(async () => {
      pass(1);
      await scheduled().scheduleGroupPost({ ...post, plaintext: "new", id: row()?.id });
      return new Uint8Array(3);
    });
    await sendDueMessages();
    expect(read).toHaveBeenCalled();
    await runAfter(MINUTE_MS);
    expect(sent.map(({ text }) => text)).toEqual(["[post:g]new"]);
    expect(row()?.status).toBe("sent");
  });

  test("that comes due while it is corrected goes out corrected, and once", async () => {
    const post = { groupId, sendAt: NOON };
    await scheduled().scheduleGroupPost({ ...post, plaintext: "old" });
    const id = row()?.id ?? "";
    scheduled().noteBeingChanged(id);
    await sendDueMessages();
    await withPickingGuard(async () => {
      moveApp("background"); // for a picture to put into it
      await sendDueMessages();
      moveApp("active");
    });
    expect(sent).toEqual([]);
    await scheduled().scheduleGroupPost({ ...post, plaintext: "new", id });
    scheduled().noteBeingChanged(null);
    await runAfter(MINUTE_MS);
    expect(sent.map(({ text }) => text)).toEqual(["[post:g]new"]);
  });

  test("that is out already, and is corrected under its old time, reaches the others corrected", async () => {
    const options = { ...DEFAULT_POST_OPTIONS, repeatWeekly: true };
    const post = { groupId, sendAt: NOON, options };
    await scheduled().scheduleGroupPost({ ...post, plaintext: "at six" });
    await sendDueMessages(); // its editor was left open, and the phone put away
    pass(MINUTE_MS);
    await scheduled().scheduleGroupPost({ ...post, plaintext: "at seven", id: row()?.id });
    await sendDueMessages();
    expect(sent.map(({ text }) => text)).toEqual(["[post:g]at six", "[post:g]at seven"]);
    expect(sent[1]?.bubbleId).not.toBe(sent[0]?.bubbleId); // what comes under a known id is ignored
  });

  test("that replaces another one takes its place, and the file that it no longer has goes", async () => {
    const [old, next] = [await stage("old.jpg"), await stage("new.jpg")];
    const post = { groupId, plaintext: "hi", sendAt: NOON };
    const withImage = (imagePath: string) => ({ ...DEFAULT_POST_OPTIONS, imagePath });
    await scheduled().scheduleGroupPost({ ...post, options: withImage(old) });
    await scheduled().scheduleGroupPost({ ...post, options: withImage(next), id: row()?.id });
    expect(scheduled().scheduled).toHaveLength(1);
    expect([await exists(old), await exists(next)]).toEqual([false, true]);
  });
});

test("a channel's post goes out without its picture at the third try, and not to a channel of others", async () => {
  const publish = vi.fn(async () => {});
  const channels = {
    mine: { channelType: "readonly", owned: true },
    theirs: { channelType: "readonly" },
  };
  followChannel(async (id) => ({ ...channels[id as keyof typeof channels], publish }));
  const options = { media: { path: "file:///gone/channelposts/a.jpg", kind: "image" } };
  await scheduled().scheduleChannelPost({ channelId: "mine", body: "news", sendAt: NOON, options });
  await scheduled().scheduleChannelPost({ channelId: "theirs", body: "spam", sendAt: NOON });
  logInToFakeRelay();
  await sendDueMessages();
  await runAfter(MINUTE_MS);
  expect(publish).not.toHaveBeenCalled();
  await runAfter(MINUTE_MS);
  expect(scheduled().scheduled.map(({ status }) => status)).toEqual(["sent", "failed"]);
  expect(publish).toHaveBeenCalledTimes(1);
  expect(publish).toHaveBeenCalledWith(expect.objectContaining({ text: "news", media: null }));
});

describe("a channel's picture", () => {
  const publish = vi.fn(async () => {});
  const post = async () => {
    const path = `${files.documentDirectory}channelposts/a.jpg`;
    await files.writeBytes(path, new Uint8Array(3));
    const options = { media: { path, kind: "image" } };
    await scheduled().scheduleChannelPost({ channelId: "c", body: "", sendAt: NOON, options });
    logInToFakeRelay();
  };
  beforeEach(() => publish.mockReset());

  test("is kept once, however often its post had to be tried", async () => {
    followChannel(async () => ({ channelType: "open", publish }));
    publish.mockRejectedValueOnce(new Error("no answer"));
    await post();
    await sendDueMessages();
    expect(await files.list(mediaDirectory())).toEqual([]);
    await runAfter(MINUTE_MS);
    expect(row()?.status).toBe("sent");
    expect(await files.list(mediaDirectory())).toHaveLength(1);
    await files.remove(mediaDirectory());
  });

  test("stays here when its post is cancelled meanwhile", async () => {
    followChannel(async () => {
      await scheduled().cancelScheduled(row()?.id ?? "");
      return { channelType: "open", publish };
    });
    await post();
    await sendDueMessages();
    expect(publish).not.toHaveBeenCalled();
    expect(await files.list(mediaDirectory())).toEqual([]);
  });
});
