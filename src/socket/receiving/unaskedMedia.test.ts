/*
 * Checks how much media is fetched before anybody looks at it, against the real daily totals in
 * the database. The first two tests share a helper that fakes the download; the third runs the
 * real crypto code on a faked Tor download, and in the last the download fails. Fetching goes on
 * in the background, so the tests wait until no lock is in use before they count.
 */
import { afterEach, expect, it, vi } from "vitest";
import { keptBytesOf, persistEncryptedBlob } from "@/crypto/media";
import { randomUuid } from "@/crypto/uuid";
import * as db from "@/db/local";
import { torDownloadTo } from "@/net/torImages";
import { files } from "@/platform/files";
import { pause } from "@/platform/time/pause";
import { endOfComing } from "@/utils/bringing";
import { locksInUse } from "@/utils/inTurn";
import { setLoggedIn } from "../relaySocket";
import { fetchInBackground } from "./unaskedMedia";

vi.mock("@/crypto/media", { spy: true });
vi.mock("@/net/torImages", { spy: true });

const MIB = 1 << 20;
const HOST = `${"a".repeat(56)}.onion`;

// The day's totals outlive a test: the 450 MiB of the first would leave too little room for those
// after it.
afterEach(() => db.withDb((connection) => connection.execute("DELETE FROM unasked_media")));

/** One message in each of so many new chats. Gives how many of their files are fetched. */
async function fetchForChats(count: number, bytes: number): Promise<number> {
  // Empty before its download, full after it: fetchIfRoom skips what is kept already, and counts
  // these bytes, since the fake reports none through its callback.
  const kept = new Set<string>();
  vi.mocked(keptBytesOf).mockImplementation(async (uri) => (kept.has(uri) ? bytes : 0));
  vi.mocked(persistEncryptedBlob).mockImplementation(async (uri) => {
    // Lets downloads of several chats overlap, so that room must also be held for those under way.
    await pause(20);
    kept.add(uri);
    return "ok";
  });
  for (let i = 0; i < count; i++) {
    const [chatId, id] = [randomUuid(), randomUuid()];
    const blob = `blob:${randomUuid()}:key:nonce:token`;
    const message = { id, chatId, direction: "in", createdAt: i } as const;
    await db.saveMessage({ ...message, body: "", mediaUri: blob });
    fetchInBackground(chatId, [blob]);
  }
  await vi.waitFor(() => expect(locksInUse()).toEqual([]));
  return kept.size;
}

it("takes only so much a day for all chats together, also side by side", async () => {
  // After nine, 450 MiB are counted, and a tenth of MAX_SEALED_BYTES would go past 500 MiB.
  expect(await fetchForChats(14, 50 * MIB)).toBe(9);
});

it("fetches small files of however many chats", async () => {
  expect(await fetchForChats(14, MIB)).toBe(14);
});

it("counts what a host of the sender's sends too much of, and nobody keeps", async () => {
  vi.mocked(keptBytesOf).mockRestore();
  vi.mocked(persistEncryptedBlob).mockRestore();
  // None of it is kept, so the bytes reported during the download must count: three make about 150
  // MiB, and a fourth of MAX_SEALED_BYTES would pass the chat's 200 MiB.
  const endless = new Uint8Array(50 * MIB + 17);
  const fetch = vi.mocked(torDownloadTo).mockImplementation(async (_, file) => {
    await files.writeBytes(file, endless);
    return 200;
  });
  setLoggedIn(true);
  const chatId = randomUuid();
  const blobs = Array.from({ length: 9 }, () => `blob:${randomUuid()}:key:nonce:token:${HOST}`);
  const message = { id: randomUuid(), chatId, direction: "in", createdAt: 1 } as const;
  const attachments = blobs.map((uri) => ({ uri, type: "image" as const }));
  await db.saveMessage({ ...message, body: "", attachments });
  fetchInBackground(chatId, blobs);
  await vi.waitFor(() => expect(locksInUse()).toEqual([]), 10_000);
  setLoggedIn(false);
  expect(fetch).toHaveBeenCalledTimes(3); // 200 MB
});

it("fetches what a lost connection has cut off once it is back, from other relays as well", async () => {
  const chatId = randomUuid();
  const blob = `blob:${randomUuid()}:key:nonce:token:${HOST}`;
  const message = { id: randomUuid(), chatId, direction: "in", createdAt: 1 } as const;
  await db.saveMessage({ ...message, body: "", mediaUri: blob });
  vi.mocked(keptBytesOf).mockResolvedValue(0);
  const fetch = vi.mocked(persistEncryptedBlob).mockReset().mockResolvedValue("unavailable");
  fetchInBackground(chatId, [blob]);
  await vi.waitFor(() => expect(fetch).toHaveBeenCalledTimes(1));
  // The wait for the next login is outside the chat's lock, so other media of the chat aren't held
  // up.
  await vi.waitFor(() => expect(locksInUse()).toEqual([]));
  setLoggedIn(true);
  await vi.waitFor(() => expect(fetch).toHaveBeenCalledTimes(2));
  await endOfComing(blob); // with a connection it isn't tried again and again
  setLoggedIn(false);
  expect(fetch).toHaveBeenCalledTimes(2);
});
