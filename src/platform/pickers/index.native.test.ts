/*
 * Checks how the native document picker keeps to its size limit, with the system's picker and the
 * file store mocked. Both tests share one film of 11 bytes, so a limit of 11 lets it through and
 * 10 refuses it. The second test sets its size to null for good and therefore has to stay behind
 * the first.
 */
import { expect, test, vi } from "vitest";

const film: { uri: string; name: string; size: number | null } = {
  ...{ uri: "content://films/1", name: "film.mkv" },
  size: 11,
};
const options = vi.hoisted(() => vi.fn());
vi.mock("expo-document-picker", () => ({
  async getDocumentAsync(...args: unknown[]) {
    options(...args);
    return { assets: [film] };
  },
}));
vi.mock("expo-image-picker", () => ({}));
/**
 * The factory that reads this is moved to the top and runs early, so this has to be hoisted too.
 */
const copy = vi.hoisted(() => vi.fn());
const remove = vi.hoisted(() => vi.fn(async () => {}));
const info = async () => ({ size: 11 });
vi.mock("../files", () => ({ files: { cacheDirectory: "file:///cache/", copy, remove, info } }));
const { pickers } = await import("./index.native");

test("a document is copied once it is known to be small enough, and never by the picker", async () => {
  await expect(pickers.pickDocuments(10)).rejects.toThrow("failures.fileTooLarge");
  expect(copy).not.toHaveBeenCalled();
  const [picked] = await pickers.pickDocuments(11);
  expect(copy).toHaveBeenCalledWith(film.uri, picked?.uri);
  expect(options).toHaveBeenLastCalledWith(
    expect.objectContaining({ copyToCacheDirectory: false }),
  );
});

test("one whose size its app doesn't tell is measured, and goes again when it is too large", async () => {
  film.size = null;
  expect(await pickers.pickDocuments(11)).toMatchObject([{ size: 11 }]);
  await expect(pickers.pickDocuments(10)).rejects.toThrow("failures.fileTooLarge");
  // Of the two copies made here, only the refused one goes. The second argument of `copy` is its
  // target.
  expect(remove).toHaveBeenCalledExactlyOnceWith(copy.mock.lastCall?.[1]);
});
