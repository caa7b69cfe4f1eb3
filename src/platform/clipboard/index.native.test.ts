/*
 * Checks which way a write or a wipe takes with a native module that can clear, with one that
 * can't, and with none. The module is looked up once, while index.native loads, so clipboardWith
 * forgets the loaded modules and imports it afresh for each case.
 */
import { beforeEach, expect, test, vi } from "vitest";

const phone = vi.hoisted(() => ({
  setStringAsync: vi.fn(async () => true),
  module: null as Record<string, () => Promise<void>> | null,
}));
vi.mock("expo", () => ({ requireOptionalNativeModule: () => phone.module }));
vi.mock("expo-clipboard", () => ({ ...phone, getStringAsync: async () => "" }));

async function clipboardWith(module: typeof phone.module) {
  vi.resetModules();
  phone.module = module;
  return (await import("./index.native")).clipboard;
}

beforeEach(() => phone.setStringAsync.mockClear());

test("Android tells nobody that the clipboard was emptied, where its module can do that", async () => {
  const clear = vi.fn(async () => {});
  await (await clipboardWith({ clear })).clear();
  expect(clear).toHaveBeenCalledOnce();
  expect(phone.setStringAsync).not.toHaveBeenCalled();
  // A module without clear leaves the wipe to expo-clipboard.
  await (await clipboardWith({})).clear();
  expect(phone.setStringAsync).toHaveBeenCalledWith("");
});

test("without that module a secret is marked as one all the same", async () => {
  await (await clipboardWith(null)).write("secret", { sensitive: true });
  expect(phone.setStringAsync).toHaveBeenCalledWith("secret", { android: { isSensitive: true } });
});
