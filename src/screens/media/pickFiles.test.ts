/*
 * Runs pickFiles on files handed over by choose and checks what comes back. Films lose their
 * place, texts keep their bytes, a file over the limit fails the whole call, and pictures that
 * can't be cleaned are returned only when the user agrees in the alert.
 */
import { expect, test, vi } from "vitest";
import { dismissAlert, hostAlerts } from "@/components/themedAlert";
import { MAX_FILE_BYTES } from "@/crypto/media/sealedFiles";
import { files } from "@/platform/files";
import { choose } from "@/platform/pickers/index.node";
import { translate } from "@/runtime/services";
import { utf8 } from "@/utils/encoding";
import { film, toldBy } from "../../../test/media/film";
import { pickFiles } from "./pickFiles";

/**
 * A picture by its type, but its bytes end right after the header.
 */
const HEIC = { name: "a.heic", mimeType: "image/heic", bytes: utf8("\0\0\0\x18ftypheic") };
const TEXT = { name: "a.txt", mimeType: "text/plain", bytes: utf8("place: home") };

test("a film loses its place, whatever it is called, and a text stays as it is", async () => {
  // Has neither a type nor a telling name here, so only its bytes can show that it is a film.
  choose([{ name: "film.dat", bytes: film() }, TEXT]);
  const [clean, text] = await pickFiles();
  expect(clean).toMatchObject({ name: "film.mp4", mimeType: "video/mp4" });
  expect(toldBy(await files.readBytes(clean?.uri ?? ""))).toEqual([]);
  expect(await files.readBytes(text?.uri ?? "")).toEqual(TEXT.bytes);
});

test("one that is too large to be sent is refused with words", async () => {
  choose([TEXT, { name: "film.mkv", bytes: new Uint8Array(MAX_FILE_BYTES + 1) }]);
  await expect(pickFiles()).rejects.toThrow("failures.fileTooLarge");
});

// The answer is the index of the alert's button, 0 to cancel and 1 to go on. Cancelling gives up
// the text as well, hence 0 files and not 1.
test.each([
  ["goes", 1, 2],
  ["stays here", 0, 0],
])("what can't be cleaned is named, and %s as the user wants", async (_, answer, count) => {
  // Reduces each text to the names put into it, which the message is searched for below.
  translate.register((_, values) => String(values?.names));
  const show = vi.fn();
  const stop = hostAlerts(show);
  choose([TEXT, HEIC]);
  // Not awaited yet, as it can't end before the alert is answered.
  const picked = pickFiles();
  await vi.waitFor(() => expect(show).toHaveBeenLastCalledWith(expect.anything()));
  const asked = show.mock.lastCall?.[0];
  expect(asked.message).toContain("a.heic");
  dismissAlert(asked, asked.buttons[answer].onPress);
  expect(await picked).toHaveLength(count);
  stop();
});
