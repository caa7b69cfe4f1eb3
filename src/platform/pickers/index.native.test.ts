import { expect, test, vi } from "vitest";

const film = { uri: "content://films/1", name: "film.mkv", size: 11 };
const options = vi.hoisted(() => vi.fn());
vi.mock("expo-document-picker", () => ({
  async getDocumentAsync(...args: unknown[]) {
    options(...args);
    return { assets: [film] };
  },
}));
vi.mock("expo-image-picker", () => ({}));
const copy = vi.hoisted(() => vi.fn());
vi.mock("../files", () => ({ files: { cacheDirectory: "file:///cache/", copy } }));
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
