import { expect, test, vi } from "vitest";
import { files } from "@/platform/files";
import { fetchGif } from "./sendGif";

const MAX_BYTES = 10_485_760;
const answer = vi.hoisted(() => ({ status: 200, bytes: 0 }));
vi.mock("@/net/torImages", () => ({
  torDownloadTo: async (_: string, file: string) => {
    await files.writeBytes(file, new Uint8Array(answer.bytes));
    return answer.status;
  },
}));

test("two GIFs of the same name have files of their own", async () => {
  Object.assign(answer, { status: 200, bytes: MAX_BYTES });
  const [one, other] = [await fetchGif("https://a/x.gif"), await fetchGif("https://b/x.gif")];
  expect(one).not.toBe(other);
  for (const file of [one, other]) {
    expect((await files.info(file)).size).toBe(MAX_BYTES);
    await files.remove(file);
  }
});

test.each([
  [200, MAX_BYTES + 1, "GIF demasiado grande (máx. 10 MB)"],
  [404, 9, "GIF download failed"],
])("an answer with status %i and %i bytes leaves no file", async (status, bytes, reason) => {
  Object.assign(answer, { status, bytes });
  await expect(fetchGif("https://a/x.gif")).rejects.toThrow(reason);
  expect((await files.list(files.cacheDirectory)).filter((f) => f.startsWith("gif_"))).toEqual([]);
});
