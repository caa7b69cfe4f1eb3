import { beforeEach, expect, test, vi } from "vitest";
import { persistPrekeySecretsDurably } from "@/api/registration";
import * as db from "@/db/local";
import { moveToProfile } from "@/db/profileWork";
import type { SqliteConnection } from "@/platform/sqlite/types";
import { toB64, utf8 } from "@/utils/encoding";
import { createIdentity, type Identity } from "./identity";
import { ensureDevicePreKeys, preKeyRelay, uploadPreKeys } from "./prekeys";
import { sha256 } from "./primitives";
import { vault } from "./vault";

/** Told of every call of the database, which takes its time as on a real phone. */
const onCall = vi.hoisted(() => vi.fn());

vi.mock("@/platform/sqlite", async (original) => {
  const { openDatabase } = await original<typeof import("@/platform/sqlite")>();
  const slow =
    <A extends unknown[], R>(call: (...args: A) => Promise<R>) =>
    async (...args: A): Promise<R> => {
      onCall();
      await new Promise((resolve) => setTimeout(resolve, 1));
      return call(...args);
    };
  return {
    openDatabase: async (name: string): Promise<SqliteConnection> => {
      const { execute, run, first, all, close } = await openDatabase(name);
      return {
        execute: slow(execute),
        run: slow(run),
        first: slow(first) as typeof first,
        all: slow(all) as typeof all,
        close,
      };
    },
  };
});

/** All that is stored of prekeys, in short. */
const storedKeys = () =>
  db.withDb(async (connection) =>
    toB64(sha256(utf8(JSON.stringify(await connection.all("SELECT * FROM prekey_secrets"))))),
  );

async function newProfile(slot: string): Promise<Identity> {
  await vault.unlock(slot);
  return createIdentity(slot);
}

let leaving: Identity;
let other: string;
beforeEach(async () => {
  preKeyRelay.register(() => ({ request: async () => ({ ok: true }), emit: () => {} }));
  await moveToProfile("other");
  await db.clearPrekeySecrets();
  await uploadPreKeys(await newProfile("other"), "phone");
  other = await storedKeys();
  leaving = await newProfile("leaving");
});

test.each([
  ["a registration", async () => persistPrekeySecretsDurably(await ensureDevicePreKeys(leaving))],
  ["an upload", () => uploadPreKeys(leaving, "phone")],
])("a switch at any moment of %s leaves the next profile's prekeys alone", async (_, work) => {
  for (let call = 1, isOver = false; !isOver; call++) {
    await moveToProfile("leaving");
    await db.clearPrekeySecrets();
    let calls = 0;
    let switching: Promise<void> | undefined;
    onCall.mockImplementation(() => {
      calls += 1;
      if (calls === call) switching = moveToProfile("other");
    });
    await work().catch(() => {});
    onCall.mockReset();
    isOver = switching === undefined;
    await moveToProfile("other");
    await switching;
    expect(await storedKeys(), `after a switch at call ${call}`).toBe(other);
  }
});
