/*
 * Checks that fetched GIFs get files of their own, leave none behind on failure, and are counted
 * per chat. The download is replaced by one that writes `answer.bytes` bytes and returns
 * `answer.status`, so each test sets `answer` before it fetches.
 */
import { expect, test, vi } from "vitest";
import { createIdentity } from "@/crypto/identity";
import { vault } from "@/crypto/vault";
import { files } from "@/platform/files";
import { fetchGif, sendGif, useGifFetches } from "./sendGif";
import { sendMedia } from "./sendMedia";

const MAX_BYTES = 10_485_760;
const answer = vi.hoisted(() => ({ status: 200, bytes: 0 }));
vi.mock("@/net/torImages", () => ({
  torDownloadTo: async (_: string, file: string) => {
    // Written whatever the status, so that a 404 too leaves a file for `fetchGif` to remove.
    await files.writeBytes(file, new Uint8Array(answer.bytes));
    return answer.status;
  },
}));

vi.mock("./sendMedia", () => ({ sendMedia: vi.fn() }));

test("two GIFs of the same name have files of their own", async () => {
  // Exactly at the limit still passes: only a larger size is refused.
  Object.assign(answer, { status: 200, bytes: MAX_BYTES });
  const [one, other] = [await fetchGif("https://a/x.gif"), await fetchGif("https://b/x.gif")];
  expect(one).not.toBe(other);
  for (const file of [one, other]) {
    expect((await files.info(file)).size).toBe(MAX_BYTES);
    await files.remove(file);
  }
});

test.each([
  [200, MAX_BYTES + 1, "gif_too_large"],
  [404, 9, "gif_download_failed"],
])("an answer with status %i and %i bytes leaves no file", async (status, bytes, reason) => {
  Object.assign(answer, { status, bytes });
  await expect(fetchGif("https://a/x.gif")).rejects.toThrow(reason);
  expect((await files.list(files.cacheDirectory)).filter((f) => f.startsWith("gif_"))).toEqual([]);
});

test("a chat knows of its GIFs until they are here, or have failed", async () => {
  await vault.unlock("self");
  const identity = createIdentity();
  const counts: unknown[] = [];
  const stop = useGifFetches.subscribe(({ ben }) => counts.push(ben));
  vi.mocked(sendMedia).mockImplementation(async () => void counts.push("bubble"));
  const send = () => sendGif({ identity, chatId: "ben", url: "https://a/x.gif" });
  Object.assign(answer, { status: 200, bytes: 9 });
  await Promise.all([send(), send()]);
  answer.status = 404;
  await expect(send()).rejects.toThrow("gif_download_failed");
  stop();
  // Two sends at once give 1, 2, then 1, 0 as their fetches end; the 404 adds 1, 0, as failure
  // lowers the count too.
  expect(counts.filter((one) => one !== "bubble")).toEqual([1, 2, 1, 0, 1, 0]);
  // So 1, 2, 1 come first: a fetch stops counting before its picture is sent. Without a bubble the
  // index is -1, which fails too.
  expect(counts.indexOf("bubble")).toBeGreaterThan(2);
});
