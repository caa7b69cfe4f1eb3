import { randomBytes } from "node:crypto";
import { expect, test } from "vitest";
import { film, toldBy } from "../media/film";
import { type Phone, startPhone, startPhones } from "./phone";
import { type Relays, startRelays } from "./relays";
import { until } from "./until";

const MIB = 1 << 20;
const AWAY_MS = 31_000;
const DOWNLOAD = "GET /blob/download/:id";
const UPLOAD = "POST /blob/upload";

async function pick(phone: Phone, type: string, bytes: Uint8Array, fileName?: string) {
  const uri = `${await phone.app.files.documentDirectory()}picked/${randomBytes(4).toString("hex")}`;
  await phone.app.files.writeBytes(uri, bytes);
  return { uri, type, fileName };
}

/** Files that hold what someone has sent, and not its ciphertext. */
async function decryptedCopies(phone: Phone, contents: readonly Uint8Array[]): Promise<string[]> {
  const folder = await phone.app.files.cacheDirectory();
  const found: string[] = [];
  for (const name of await phone.app.files.list(folder)) {
    if ((await phone.app.files.info(folder + name)).isDirectory) continue;
    const bytes = Buffer.from(await phone.app.files.readBytes(folder + name));
    if (contents.some((content) => bytes.equals(content))) found.push(name);
  }
  return found;
}

test("media of every kind arrive whole, leave no decrypted copy behind, and open again", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await anna.app.contacts.addByOrvelId(ben.orvelId);
  const contents = [300_000, 200, 50_000, 6 * MIB, 40_000, 1].map((size) => randomBytes(size));
  const types = ["image/jpeg", "image/png", "image/webp", "video/mp4", "audio/m4a", "text/plain"];
  const items = await Promise.all(
    contents.map((bytes, i) =>
      pick(anna, types[i] ?? "", bytes, i === 5 ? "a [b]: c.txt" : undefined),
    ),
  );
  await Promise.all([
    anna.app.sendFiles(ben.orvelId, items.slice(0, 3)),
    ...items.slice(3).map((item) => anna.app.sendFiles(ben.orvelId, [item])),
  ]);

  const all = contents.map((bytes) => bytes.toString("hex", 0, 100)).sort();
  const opensAll = async (phone: Phone, peer: Phone) => {
    const opened = await phone.app.openMedia(peer.orvelId);
    expect(
      opened.map((bytes) => bytes && Buffer.from(bytes).toString("hex", 0, 100)).sort(),
    ).toEqual(all);
    expect(opened.map((bytes) => bytes?.length).sort()).toEqual(
      contents.map((b) => b.length).sort(),
    );
    return true;
  };
  await until(() => opensAll(ben, anna));
  expect(await decryptedCopies(ben, contents)).toHaveLength(contents.length);

  await ben.background();
  await ben.jump(AWAY_MS);
  await ben.foreground();
  await until(async () => (await decryptedCopies(ben, contents)).length === 0);
  await relays.official.stop(); // what was received once needs no relay
  await opensAll(ben, anna);
  await opensAll(anna, ben);

  await ben.kill(); // while they are shown
  await ben.start();
  await until(async () => (await decryptedCopies(ben, contents)).length === 0);
});

test("a file that is too large is refused, and its message shown as failed", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await anna.app.contacts.addByOrvelId(ben.orvelId);
  const tooLarge = await pick(anna, "video/mp4", new Uint8Array(50 * MIB + 1));
  await expect(anna.app.sendFiles(ben.orvelId, [tooLarge])).rejects.toThrow("file_too_large");
  const [bubble] = await anna.app.messages.loadChat(ben.orvelId);
  expect(bubble?.deliveryStatus).toBe("failed");
});

test("a picture whose message is deleted while it comes leaves nothing, not even after a kill", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await Promise.all([
    anna.app.contacts.addByOrvelId(ben.orvelId),
    ben.app.contacts.addByOrvelId(anna.orvelId),
  ]);
  const folder = `${await ben.app.files.documentDirectory()}media/`;
  const picture = await pick(anna, "image/jpeg", randomBytes(300_000));
  for (const isKilled of [false, true]) {
    const isAsked = () => relays.official.log.filter(({ name }) => name === DOWNLOAD).length;
    const before = isAsked();
    relays.official.spoil(DOWNLOAD, { delayMs: 1_500 });
    await anna.app.sendFiles(ben.orvelId, [picture, picture]);
    await until(() => isAsked() > before);
    await ben.app.messages.clearChat(anna.orvelId);
    if (isKilled) {
      await ben.kill();
      await ben.start();
    }
    await new Promise((resolve) => setTimeout(resolve, 3_000));
    expect(await ben.app.files.list(folder)).toEqual([]);
    expect(isAsked()).toBe(before + 1); // the second one wasn't begun
  }
});

/** A file as the pickers give it. */
async function copyOf(phone: Phone, name: string, bytes: Uint8Array): Promise<string> {
  const uri = `${await phone.app.files.cacheDirectory()}picked/${name}`;
  await phone.app.files.writeBytes(uri, bytes);
  return uri;
}

const pickedCopies = async ({ app }: Phone): Promise<string[]> =>
  app.files.list(`${await app.files.cacheDirectory()}picked`);

test("every kind of media goes out as a blob, and leaves no copy of what was picked", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await anna.app.contacts.addByOrvelId(ben.orvelId);
  await anna.app.messages.setChatEphemeralTimer(ben.orvelId, 3600);
  const bytes = randomBytes(50_000);
  const video = await anna.app.stripVideoMetadata(await copyOf(anna, "film.mp4", film()));
  const drafts = [
    { type: "image", body: "At the lake", mediaUri: await copyOf(anna, "a.jpg", bytes) },
    { type: "video", body: "", mediaUri: video },
    { type: "audio", body: "[audio:12s]", mediaUri: await copyOf(anna, "b.m4a", bytes) },
    { type: "file", body: "plan [2]: b.zip", mediaUri: await copyOf(anna, "c.zip", bytes) },
    {
      type: "file",
      body: "Both of them",
      attachments: await Promise.all(
        ["d.pdf", "e.pdf"].map(async (fileName) => ({
          type: "file" as const,
          uri: await copyOf(anna, fileName, bytes),
          fileName,
          mimeType: "application/pdf",
        })),
      ),
    },
  ];
  for (const draft of drafts) await anna.app.sendDraft(ben.orvelId, draft);

  const received = () => ben.app.db.loadMessagesByChat(anna.orvelId);
  await until(async () => (await received()).length === drafts.length);
  const isTimed = expect.any(Number);
  expect((await received()).map(({ type, body, expiresAt }) => [type, body, expiresAt])).toEqual([
    ["image", "At the lake", isTimed],
    ["video", "", isTimed],
    ["audio", "[audio:12s]", isTimed],
    ["file", "plan 2 b.zip", isTimed],
    [expect.anything(), "Both of them", isTimed],
  ]);
  const film2 = await ben.app.resolveMedia((await received())[1]?.mediaUri, "mp4");
  expect(toldBy(await ben.app.files.readBytes(film2 ?? ""))).toEqual([]);

  const sent = await anna.app.db.loadMessagesByChat(ben.orvelId);
  const uris = sent.flatMap((one) => one.attachments?.map(({ uri }) => uri) ?? [one.mediaUri]);
  expect(uris.map((uri) => uri?.slice(0, 5))).toEqual(Array(6).fill("blob:"));
  await until(async () => (await pickedCopies(anna)).join() === "film.mp4"); // the original is its picker's
  await anna.kill();
  await anna.start();
  await until(async () => (await pickedCopies(anna)).length === 0);
});

test("what failed keeps its file for another try, also after the phone has made room", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await anna.app.contacts.addByOrvelId(ben.orvelId);
  const mediaUri = await copyOf(anna, "a.jpg", randomBytes(1000));
  await copyOf(anna, "discarded.jpg", randomBytes(1000));
  relays.official.spoil(UPLOAD, { status: 503, times: 3 });
  const picture = { type: "image", body: "", mediaUri };
  await expect(anna.app.sendDraft(ben.orvelId, picture)).rejects.toThrow("upload_http_503");
  const media = `${await anna.app.files.documentDirectory()}media`;
  await anna.app.files.writeBytes(`${media}/unsent_b.jpg`, randomBytes(1000)); // and then it ended
  await anna.restart();
  await until(async () => (await pickedCopies(anna)).length === 0);
  await until(async () => (await anna.app.files.list(media)).length === 1);
  await anna.app.files.remove(await anna.app.files.cacheDirectory());
  await anna.app.retryFailed(ben.orvelId);
  await until(async () => (await ben.app.db.loadMessagesByChat(anna.orvelId)).length === 1);
  await until(async () => /^[^.]+\.enc$/.test((await anna.app.files.list(media)).join()));
});

test("a picture that is deleted while it is uploaded isn't sent", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await anna.app.contacts.addByOrvelId(ben.orvelId);
  relays.official.spoil(UPLOAD, { delayMs: 500 });
  const mediaUri = await copyOf(anna, "a.jpg", randomBytes(1000));
  const sending = anna.app.sendDraft(ben.orvelId, { type: "image", body: "", mediaUri });
  const isAsked = () => relays.official.log.some(({ name }) => name === UPLOAD);
  await until(isAsked);
  const [bubble] = await anna.app.messages.loadChat(ben.orvelId);
  await anna.app.messages.softDelete(ben.orvelId, bubble?.id ?? "");
  await sending;
  await anna.app.write(ben.orvelId, "something else");
  await until(async () => (await ben.app.texts(anna.orvelId)).length > 0);
  expect(await ben.app.texts(anna.orvelId)).toEqual(["something else"]);
  const media = `${await anna.app.files.documentDirectory()}media`;
  await until(async () => (await anna.app.files.list(media)).length === 0);
});

test("a message that disappears has its whole time once it is uploaded", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await anna.app.contacts.addByOrvelId(ben.orvelId);
  await anna.app.messages.setChatEphemeralTimer(ben.orvelId, 30);
  relays.official.spoil(UPLOAD, { delayMs: 2_500 });
  const mediaUri = await copyOf(anna, "a.jpg", randomBytes(1000));
  const sending = anna.app.sendDraft(ben.orvelId, { type: "image", body: "slow", mediaUri });
  await until(() => relays.official.log.some(({ name }) => name === UPLOAD));
  await relays.jump(50_000);
  await sending;
  await until(async () => (await ben.app.texts(anna.orvelId)).includes("slow"));
  const [sent] = await anna.app.db.loadMessagesByChat(ben.orvelId);
  const [received] = await ben.app.db.loadMessagesByChat(anna.orvelId);
  expect(sent?.expiresAt).toBe(received?.expiresAt);
  await relays.jump(31_000);
  await until(async () => (await anna.app.texts(ben.orvelId)).length === 0);
});

test("nothing is uploaded from the decoy, nor for a contact whose key has changed", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await anna.app.contacts.addByOrvelId(ben.orvelId);
  const picture = {
    type: "image",
    body: "",
    mediaUri: await copyOf(anna, "a.jpg", randomBytes(9)),
  };
  await anna.app.contacts.setZeroTrust(ben.orvelId, true);
  await anna.app.contacts.noteDirectoryKey(ben.orvelId, "another key");
  await expect(anna.app.sendDraft(ben.orvelId, picture)).rejects.toThrow("zero_trust_blocked");
  expect(await anna.app.db.loadMessagesByChat(ben.orvelId)).toEqual([]);

  await anna.app.setDuress(true);
  const [decoy] = await anna.app.contacts.contacts();
  await anna.app.sendDraft(decoy?.orvelId ?? "", picture);
  const shown = (await anna.app.messages.byChat())[decoy?.orvelId ?? ""];
  expect(shown?.at(-1)).toMatchObject({ type: "image" });
  const blobs = relays.official.log.filter(({ name }) => name.includes("/blob"));
  expect(blobs).toEqual([]);
});

test("photos that are uploading when the profile is left go out when it is entered again", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await anna.scan(ben);
  await ben.scan(anna);
  const { slotId } = await anna.app.profiles.createProfile("Work", "#3b82f6");
  relays.official.spoil(UPLOAD, { delayMs: 8_000, times: 7 });
  for (let i = 0; i < 10; i++) {
    const mediaUri = await copyOf(anna, `${i}.jpg`, randomBytes(50_000));
    anna.app.sendDraft(ben.orvelId, { type: "image", body: "", mediaUri }).catch(() => {});
  }
  await until(async () => (await anna.app.texts(ben.orvelId)).length === 10);
  await anna.app.profiles.switchProfile(slotId);
  relays.official.spoil(UPLOAD, { delayMs: 0 });
  await anna.app.profiles.switchProfile("self");
  await until(async () => (await ben.app.texts(anna.orvelId)).length === 10);
});

const SECOND_MS = 1_000;
const HOUR_MS = 3_600 * SECOND_MS;

interface Uploading {
  relays: Relays;
  anna: Phone;
  ben: Phone;
  write(text: string): Promise<void>;
  /** Lets the upload end. Gives once the message has left, or waits for Anna's next start. */
  finish(): Promise<void>;
}

/** What she has written; of a file its type. */
const readBy = async ({ app }: Phone, anna: Phone): Promise<string[]> =>
  (await app.db.loadMessagesByChat(anna.orvelId)).map(({ type = "", body }) =>
    type === "direct_msg" ? body : type,
  );

/** Anna has written "hi", and sends a file after it. */
async function startUpload(type: string, clockAheadMs: number): Promise<Uploading> {
  const relays = await startRelays();
  const { official } = relays;
  const [anna, ben] = await Promise.all([
    startPhone({ relays, name: "Anna", clockAheadMs }),
    startPhone({ relays, name: "Ben" }),
  ]);
  await anna.scan(ben);
  await ben.scan(anna);
  const write = async (text: string) => {
    await anna.app.write(ben.orvelId, text);
    await until(async () => (await readBy(ben, anna)).includes(text));
  };
  await write("hi");
  let end = () => {};
  const isOver = new Promise<void>((resolve) => {
    end = resolve;
  });
  official.spoil(UPLOAD, { change: (answer) => isOver.then(() => answer) });
  const mediaUri = await copyOf(anna, type, randomBytes(1000));
  const sending = anna.app.sendDraft(ben.orvelId, { type, body: "", mediaUri }).catch(() => {});
  await until(() => official.log.some(({ name }) => name === UPLOAD));
  const finish = async () => {
    end();
    await sending;
  };
  return { relays, anna, ben, write, finish };
}

test.each([
  { type: "image", clockAheadMs: 0, trouble: "the app ends meanwhile" },
  { type: "video", clockAheadMs: HOUR_MS, trouble: "the relay loses it" },
  { type: "file", clockAheadMs: -HOUR_MS, trouble: "nothing happens" },
])(
  "$type: it stands above the words that have left before it, also when $trouble",
  async ({ type, clockAheadMs, trouble }) => {
    const { relays, anna, ben, write, finish } = await startUpload(type, clockAheadMs);
    await write("as you see");
    await write("and so on");
    await until(async () => (await anna.app.db.countOutboxJobs()) === 0);
    if (trouble === "the app ends meanwhile") await anna.restart();
    if (trouble === "the relay loses it") {
      relays.official.spoil("envelope:mb", { answer: { ok: true } });
    }
    await finish();
    await until(async () => {
      const sent = await anna.app.db.loadMessagesByChat(ben.orvelId);
      return sent.every(({ deliveryStatus }) => deliveryStatus !== "pending");
    });
    await write("bye");
    await until(async () => {
      await relays.jump(5 * SECOND_MS);
      return (await readBy(ben, anna)).includes(type);
    });
    const order = ["hi", type, "as you see", "and so on", "bye"];
    expect(await readBy(ben, anna)).toEqual(order);
    expect(await ben.app.messages.unreadCounts()).toEqual({ [anna.orvelId]: order.length });
  },
);

test("after half a minute a picture stands below all that has left before it", async () => {
  const { relays, anna, ben, write, finish } = await startUpload("image", 0);
  await write("as you see");
  await relays.jump(31 * SECOND_MS);
  await write("and so on");
  await finish();
  await until(async () => (await readBy(ben, anna)).length === 4);
  expect(await readBy(ben, anna)).toEqual(["hi", "as you see", "and so on", "image"]);
});

test("a picture comes though its reader has deleted the chat while it was uploaded", async () => {
  const clockAheadMs = -25 * SECOND_MS; // so little that no relay says so
  const { relays, anna, ben, write, finish } = await startUpload("image", clockAheadMs);
  await relays.jump(10 * SECOND_MS);
  await write("as you see");
  await ben.app.messages.clearChat(anna.orvelId);
  await finish();
  await until(async () => (await readBy(ben, anna)).join() === "image");
});
