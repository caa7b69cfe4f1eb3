import { randomBytes } from "node:crypto";
import { expect, test } from "vitest";
import { type Phone, startPhones } from "./phone";
import { startRelays } from "./relays";
import { until } from "./until";

const MIB = 1 << 20;
const AWAY_MS = 31_000;
const DOWNLOAD = "GET /blob/download/:id";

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
    anna.app.sendMedia(ben.orvelId, items.slice(0, 3)),
    ...items.slice(3).map((item) => anna.app.sendMedia(ben.orvelId, [item])),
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
  await expect(anna.app.sendMedia(ben.orvelId, [tooLarge])).rejects.toThrow("file_too_large");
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
    await anna.app.sendMedia(ben.orvelId, [picture, picture]);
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
