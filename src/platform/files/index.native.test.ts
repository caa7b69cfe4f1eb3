import { beforeEach, expect, test, vi } from "vitest";

const bytes = (length: number) => new Uint8Array(length).fill(length);

/** What lies on the phone, and how much more has room. */
const disk = { files: new Map<string, Uint8Array>(), free: 0 };

/** As the system does: it fails only when nothing has room, and else writes a part. */
function put(uri: string, content: Uint8Array, before: Uint8Array = bytes(0)): void {
  if (disk.free === 0) throw new Error("ENOSPC");
  const written = content.subarray(0, disk.free);
  disk.free -= written.length;
  disk.files.set(uri, new Uint8Array([...before, ...written]));
}

vi.mock("expo-file-system", () => ({
  FileMode: {},
  File: class {
    constructor(readonly uri: string) {}
    get size() {
      return disk.files.get(this.uri)?.length ?? null;
    }
    async copy(to: { uri: string }) {
      disk.files.set(to.uri, bytes(7));
    }
    writeSync(content: Uint8Array, { append = false } = {}) {
      put(this.uri, content, append ? disk.files.get(this.uri) : undefined);
    }
  },
}));

vi.mock("expo-file-system/legacy", () => ({
  documentDirectory: "file:///documents/",
  cacheDirectory: null,
  makeDirectoryAsync: async () => {},
  deleteAsync: async (uri: string) => void disk.files.delete(uri),
  async copyAsync({ from, to }: { from: string; to: string }) {
    const content = disk.files.get(from) ?? bytes(0);
    put(to, content);
    if (disk.files.get(to)?.length !== content.length) throw new Error("Failed to copy");
  },
  async moveAsync({ from, to }: { from: string; to: string }) {
    disk.files.set(to, disk.files.get(from) ?? bytes(0));
    disk.files.delete(from);
  },
}));

const { files } = await import("./index.native");
const [file, to] = ["file:///documents/file", "file:///documents/copy"] as const;

beforeEach(() => Object.assign(disk, { files: new Map(), free: 10 }));

test("what a full disk cuts off fails, and nothing of it stays", async () => {
  await expect(files.writeBytes(file, bytes(11))).rejects.toThrow("No space left");
  expect(disk.files.size).toBe(0);

  disk.free = 10;
  await files.writeBytes(file, bytes(4));
  await files.appendBytes(file, bytes(5));
  expect(disk.files.get(file)).toEqual(new Uint8Array([...bytes(4), ...bytes(5)]));
  await expect(files.appendBytes(file, bytes(2))).rejects.toThrow("No space left");
  expect(disk.files.size).toBe(0);
});

test("what another app gives keeps no other file waiting", async () => {
  await files.copy("content://cloud/1", to); // the legacy call, which would, doesn't know it here
  expect([...disk.files]).toEqual([[to, bytes(7)]]);
});

test("a copy that was cut off leaves what was in its place", async () => {
  await files.writeBytes(file, bytes(4));
  await files.copy(file, to);
  expect(disk.files.get(to)).toEqual(bytes(4));

  disk.files.set(file, bytes(5));
  await expect(files.copy(file, to)).rejects.toThrow("Failed to copy");
  expect([...disk.files]).toEqual([
    [file, bytes(5)],
    [to, bytes(4)],
  ]);
});
