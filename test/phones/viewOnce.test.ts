import { randomBytes } from "node:crypto";
import { expect, test } from "vitest";
import { startPhones } from "./phone";
import { startRelays } from "./relays";
import { until } from "./until";

const MOST_BYTES = 2_300_000;

test("what can be opened once arrives whole, up to the size that is allowed", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await anna.app.contacts.addByOrvelId(ben.orvelId);
  const folder = await anna.app.files.cacheDirectory();
  const photo = {
    kind: "image" as const,
    size: MOST_BYTES,
    caption: "left | right]",
    body: "[viewonce]",
  };
  const items = [
    { ...photo, received: "[viewonce]\nleft | right]" },
    { kind: "video", size: 200_000, received: "[viewonce:video]" },
    { kind: "audio", size: 3_000, durationMs: 1_001, received: "[viewonce:audio:2s]" },
  ] as const;
  const contents = items.map(({ size }) => randomBytes(size));
  for (const [i, { kind, ...rest }] of items.entries()) {
    const uri = `${folder}picked_${i}`;
    await anna.app.files.writeBytes(uri, contents[i] ?? new Uint8Array());
    await anna.app.sendOnce(ben.orvelId, { ...rest, kind, uri });
  }

  await until(async () => (await ben.app.texts(anna.orvelId)).length === items.length);
  const received = await ben.app.messages.loadChat(anna.orvelId);
  expect(received.map(({ body }) => body)).toEqual(items.map((item) => item.received));
  for (const [i, { mediaUri }] of received.entries()) {
    const bytes = await ben.app.files.readBytes(mediaUri ?? "");
    expect(Buffer.from(bytes).equals(contents[i] ?? Buffer.of())).toBe(true);
  }
  const sent = await anna.app.messages.loadChat(ben.orvelId);
  expect(sent.map(({ deliveryStatus }) => deliveryStatus)).not.toContain("failed");
});

test("what was open when the app was killed doesn't open again", async () => {
  const [anna, ben] = await startPhones(await startRelays(), "Anna", "Ben");
  await anna.app.contacts.addByOrvelId(ben.orvelId);
  const uri = `${await anna.app.files.cacheDirectory()}picked.jpg`;
  await anna.app.files.writeBytes(uri, randomBytes(1_000));
  await anna.app.sendOnce(ben.orvelId, { kind: "image", uri });
  await until(async () => (await ben.app.texts(anna.orvelId)).length === 1);
  const [received] = await ben.app.messages.loadChat(anna.orvelId);
  const { id = "", mediaUri } = received ?? {};
  expect(await ben.app.openOnce(anna.orvelId, id, mediaUri ?? "")).toHaveLength(1_000);

  await ben.kill();
  await ben.start();
  const [left] = await ben.app.messages.loadChat(anna.orvelId);
  expect(left).toMatchObject({ id, deleted: true, mediaUri: null });
  const opened = async () =>
    (await ben.app.files.list(await ben.app.files.cacheDirectory())).length;
  await until(async () => (await opened()) === 0);
});
