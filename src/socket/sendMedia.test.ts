/*
 * Checks that `sendMedia`, when the store refuses its message, leaves neither a file in the media
 * directory nor the draft's own in the cache.
 */
import { expect, test, vi } from "vitest";
import type { Identity } from "@/crypto/identity";
import { files } from "@/platform/files";
import { useMessages } from "@/store/messages";
import { mediaDirectory } from "@/utils/mediaPaths";
import { sendMedia } from "./sendMedia";

test("a photo whose message can't be stored leaves no file", async () => {
  const mediaUri = `${files.cacheDirectory}edited_1.jpg`;
  await files.writeBytes(mediaUri, new Uint8Array(1));
  const named: (string | null | undefined)[] = [];
  useMessages.setState({
    append: async (message) => {
      named.push(message.mediaUri);
      throw new Error("disk full");
    },
  });
  const draft = { type: "image", body: "", mediaUri };
  const sending = sendMedia({ identity: {} as Identity, chatId: "ben", draft });
  await expect(sending).rejects.toThrow("disk full");
  // By the time of `append` the message already names a file in the media directory, not the
  // draft's.
  expect(named).toEqual([expect.stringMatching(/\/media\/unsent_[^/]+\.jpg$/)]);
  // Polled, since the removal may still be running when `sendMedia` has rejected.
  await vi.waitFor(async () => expect(await files.list(mediaDirectory())).toEqual([]));
  expect((await files.info(mediaUri)).exists).toBe(false);
});
