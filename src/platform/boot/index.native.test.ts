/*
 * Boots the native platform on faked phones and checks which defects end the start. The app's own
 * sodium and sqlite modules run on top of the fakes, so their checks are tested along with the
 * boot. Each test names only what differs from `WHOLE_PHONE`.
 */
import { expect, test, vi } from "vitest";

const sqlite = (version: object | null) => () => ({
  getFirstAsync: async () => version,
  closeAsync: async () => {},
});
const sodium = (randombytes: (out: Uint8Array) => void) => ({
  init: () => 0,
  randombytes(out: Uint8Array) {
    randombytes(out);
    return 0;
  },
});
const WHOLE_PHONE = {
  sodium: sodium((out) => out.fill(7)) as object | null,
  openDatabase: sqlite({ cipher_version: "4.10.0" }),
};

/** Starts the app on a phone whose native side differs from a whole one. */
async function bootWith(changes: Partial<typeof WHOLE_PHONE>): Promise<void> {
  const phone = { ...WHOLE_PHONE, ...changes };
  // Drops the loaded modules, so that each start sees its own fakes and keeps no state of the one
  // before.
  vi.resetModules();
  vi.doMock("expo", () => ({ requireOptionalNativeModule: () => phone.sodium }));
  vi.doMock("expo-sqlite", () => ({ openDatabaseAsync: async () => phone.openDatabase() }));
  vi.doMock("../sodium", () => import("../sodium/index.native"));
  vi.doMock("../sqlite", () => import("../sqlite/index.native"));
  const { bootPlatform } = await import("./index.native");
  await bootPlatform();
}

test("a phone starts only with all that protects its messages", async () => {
  await bootWith({});
  await expect(bootWith({ sodium: null })).rejects.toThrow("libsodium failed to initialize");
  // Returns 0, as on success, but leaves the caller's buffer untouched, like a native side that
  // fills only a copy.
  const fillsCopies = sodium(() => {});
  await expect(bootWith({ sodium: fillsCopies })).rejects.toThrow("fills no buffers");
  await expect(bootWith({ openDatabase: sqlite(null) })).rejects.toThrow("no SQLCipher");
});

test("a database that isn't ready yet doesn't end the start", async () => {
  // This error is no `CipherMissingError`, so the boot goes on.
  const openDatabase = () => {
    throw new Error("NullPointerException");
  };
  await bootWith({ openDatabase });
});
