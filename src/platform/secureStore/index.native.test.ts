import { beforeEach, expect, test, vi } from "vitest";

/** The package's items as Android keeps them: all in one file, which each change writes anew. */
const phone = vi.hoisted(() => ({
  memory: new Map<string, string>(),
  disk: new Map<string, string>(),
  isFull: false,
  commit(): boolean {
    if (!phone.isFull) phone.disk = new Map(phone.memory);
    return !phone.isFull;
  },
  async setValueWithKeyAsync(value: string | null, name: string) {
    if (value !== null) {
      phone.memory.set(name, value);
      phone.commit(); // the package doesn't ask how it went
      return;
    }
    phone.memory.delete(name);
    if (!phone.commit()) throw new Error("Could not write a null value to SecureStore");
  },
}));
vi.mock("expo", () => ({ requireNativeModule: () => phone }));
vi.mock("expo-secure-store", () => ({
  ...{ AFTER_FIRST_UNLOCK_THIS_DEVICE_ONLY: 3, deleteItemAsync: null },
  getItemAsync: async (name: string) => phone.memory.get(name) ?? null,
  setItemAsync: (name: string, value: string) => phone.setValueWithKeyAsync(value, name),
}));
const { secureStore } = await import("./index.native");

beforeEach(() => {
  phone.isFull = false;
});

test("an item that a full disk doesn't take isn't stored", async () => {
  await secureStore.setItem("attempts", "1");
  phone.isFull = true;
  await expect(secureStore.setItem("attempts", "2")).rejects.toThrow("Could not write");
  phone.isFull = false;
  await secureStore.setItem("attempts", "3");
  expect([...phone.disk]).toEqual([["attempts", "3"]]);
});
