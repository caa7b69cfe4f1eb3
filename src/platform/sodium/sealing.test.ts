/*
 * Checks sealing against the key store: a fixed blob opens under its known key, a slot's key lasts
 * until the slot is destroyed, and a failed write leaves the slot locked. The tests share the
 * module's map of unlocked slots, so each uses a slot name of its own.
 */
import { expect, it } from "vitest";
import { setFault } from "@/platform/faults";
import { secureStore } from "@/platform/secureStore";
import { fromB64, toB64, utf8 } from "@/utils/encoding";
import { destroySlot, isUnlocked, openForSlot, unlockSlot } from "./sealing";

const sealingKey = toB64(Uint8Array.from({ length: 32 }, (_, i) => i));

it("blobs sealed by earlier versions open, each as its own type only", async () => {
  // The key has to be stored before unlocking, or unlockSlot would make a random one.
  await secureStore.setItem("orvel.vaultKey.slot_1", sealingKey);
  await unlockSlot("slot_1");
  const blob = fromB64(
    "T1ZLBAEGc2xvdF8xpfIO7NMy7gchuTsfT8wYGWfsaxDN1bkV3EMgfsZEjld9tSp/EzP7Dw04HdVBgQ==",
  );
  expect(openForSlot("slot_1", 4, blob)).toEqual(utf8("secret"));
  expect(openForSlot("slot_1", 5, blob)).toBeNull();
});

it("the sealing key is kept in the key store until its slot is destroyed", async () => {
  const stored = () => secureStore.getItem("orvel.vaultKey.self");
  await unlockSlot("self");
  const key = await stored();
  await unlockSlot("self");
  // 32 bytes in Base64 are 43 characters and one padding sign.
  expect(key).toMatch(/^.{43}=$/);
  expect(await stored()).toBe(key);
  await destroySlot("self");
  expect(await stored()).toBeNull();
});

it("a slot whose key can't be kept stays locked", async () => {
  setFault("secureStore.setItem", "fail");
  await expect(unlockSlot("slot_2")).rejects.toThrow();
  // unlockSlot enters the slot in its map only after the write has succeeded.
  expect(isUnlocked("slot_2")).toBe(false);
  setFault("secureStore.setItem", null);
  await unlockSlot("slot_2");
  expect(isUnlocked("slot_2")).toBe(true);
});
