/*
 * Calls the storage services during a wipe: five calls are refused, while those that delete or
 * close still finish.
 */
import { expect, test } from "vitest";
import { files } from "../files";
import { secureStore } from "../secureStore";
import { vault } from "../sodium/vault";
import { openDatabase } from "../sqlite";
import { InterruptedError, interruptAll } from "../time/interruption";

test("while everything is deleted, the phone's storage only gives back", async () => {
  const file = `${files.cacheDirectory}file`;
  const database = await openDatabase("wiped.db");
  // Not awaited yet, because the calls must come while the wipe runs. `interruptAll` raises its
  // flag before its first await, so they already meet it.
  const ended = interruptAll();
  const calls = await Promise.allSettled([
    files.writeBytes(file, new Uint8Array(1)),
    secureStore.setItem("item", "value"),
    vault.vaultUnlock("slot"),
    openDatabase("new.db"),
    database.execute("CREATE TABLE t (a)"),
    ...[files.remove(file), secureStore.deleteItem("item"), vault.vaultDestroyProfile("slot")],
    database.close(),
  ]);
  await ended;
  const outcomes = calls.map((call) => (call.status === "rejected" ? call.reason : "done"));
  expect(outcomes).toEqual([...Array(5).fill(new InterruptedError()), ...Array(4).fill("done")]);
});
