/*
 * Runs cuts on films kept in the cache folder and looks at the bytes of the copy, its length and
 * the files left in `picked`. The tests of failing cuts list that folder before and after, so a
 * half-written copy would show. The last two spy on `readBytes`, because they bound what is read
 * on the way and not what comes out.
 */
import { expect, test, vi } from "vitest";
import { film, longFilm, SECRETS_OF_FILM, toldBy } from "../../../test/media/film";
import { files } from "../files";
import { cutVideo, stripVideoMetadata, videoDurationS } from ".";

async function keep(name: string, bytes: Uint8Array): Promise<string> {
  const uri = `${files.cacheDirectory}${name}`;
  await files.writeBytes(uri, bytes);
  return uri;
}

test("a copy tells nothing of place, title and what was cut away", async () => {
  const uri = await keep("film.mp4", film());
  expect(toldBy(film())).toEqual(SECRETS_OF_FILM);

  const whole = await stripVideoMetadata(uri);
  expect(toldBy(await files.readBytes(whole))).toEqual([]);
  expect(await videoDurationS(whole)).toBeCloseTo(6, 0);

  // The next whole picture after 1.5 s is the one at 2 s.
  const part = await cutVideo(uri, { startS: 1.5, endS: 4 });
  expect(toldBy(await files.readBytes(part))).toEqual([]);
  // From the picture at 2 s to the end at 4 s makes 2 s, not the 2.5 s that were asked for.
  expect(await videoDurationS(part)).toBeCloseTo(2, 1);
  expect((await files.info(uri)).exists).toBe(true);
});

test("what can't be cut fails, and leaves nothing", async () => {
  const uri = await keep("film.mp4", film());
  const text = await keep("text.mp4", new TextEncoder().encode("no video at all"));
  const before = await files.list(`${files.cacheDirectory}picked`);
  // No whole picture starts between 4.2 s and 4.8 s, so the copy would have nothing to begin with.
  await expect(cutVideo(uri, { startS: 4.2, endS: 4.8 })).rejects.toThrow("no_picture_in_part");
  // The signal is aborted before the cut begins, so the conversion isn't started at all.
  await expect(cutVideo(uri, { startS: 0, endS: 4 }, AbortSignal.abort())).rejects.toThrow();
  await expect(stripVideoMetadata(text)).rejects.toThrow();
  await expect(videoDurationS(text)).rejects.toThrow();
  expect(await files.list(`${files.cacheDirectory}picked`)).toEqual(before);
});

test("a cut that is called off, or finds no room, leaves nothing", async () => {
  const uri = await keep("long.mp4", await longFilm(60, 1 << 20));
  const before = await files.list(`${files.cacheDirectory}picked`);
  const closing = new AbortController();
  // The first append calls the cut off and writes nothing. By then `writeBytes` has put down the
  // first piece, so there is a file to remove.
  const append = vi.spyOn(files, "appendBytes").mockImplementationOnce(async () => closing.abort());
  await expect(cutVideo(uri, { startS: 0, endS: 50 }, closing.signal)).rejects.toThrow("cancel");
  append.mockRejectedValueOnce(new Error("disk full"));
  await expect(cutVideo(uri, { startS: 0, endS: 50 })).rejects.toThrow("disk full");
  await new Promise((resolve) => setTimeout(resolve, 100)); // nothing comes after it
  expect(await files.list(`${files.cacheDirectory}picked`)).toEqual(before);
  append.mockRestore();
});

test("of a long video only the part is read", async () => {
  const MIB = 1 << 20;
  const uri = await keep("long.mp4", await longFilm(120, MIB));
  const read = vi.spyOn(files, "readBytes");
  await cutVideo(uri, { startS: 60, endS: 70 });
  // The spy recorded promises, so their bytes have to be awaited before they are added up.
  const bytes = await Promise.all(read.mock.results.map(({ value }) => value));
  expect(bytes.reduce((sum, { length }) => sum + length, 0)).toBeLessThan(30 * MIB);
});

test("a part that is too large is refused before it fills the memory", async () => {
  const MIB = 1 << 20;
  const uri = await keep("long.mp4", await longFilm(60, MIB));
  // Drops the calls that an earlier spy on the same method may have kept, else they would count
  // below.
  const read = vi.spyOn(files, "readBytes").mockClear();
  const cut = (endS: number) => cutVideo(uri, { startS: 0, endS }, undefined, 20 * MIB);
  await expect(cut(50)).rejects.toThrow("file_too_large");
  // The sizes of the pictures come from the film's index, so the refusal needs hardly any reads.
  expect(read.mock.calls.length).toBeLessThan(5);
  // The same limit lets a shorter part through.
  expect(await videoDurationS(await cut(10))).toBeCloseTo(10, 0);
});
