/*
 * Calls the database functions with `duressActive` on, or switched while they run, and expects
 * `ProfileChangedError` instead of rows. The deletion of expired messages is the exception and has
 * to work in that mode too. The identity is saved once for all tests, while the flag is put back
 * after each.
 */
import { afterEach, beforeAll, expect, test } from "vitest";
import { createIdentity } from "@/crypto/identity";
import { vault } from "@/crypto/vault";
import { files } from "@/platform/files";
import { usePreferences } from "@/store/preferences";
import * as core from "./core";
import * as fieldEnvelope from "./fieldEnvelope";
import * as db from "./local";
import * as wipe from "./wipe";

const setDuress = (duressActive: boolean) => usePreferences.setState({ duressActive });
/**
 * The promise must be awaited, or a call that isn't refused would go unnoticed by the test.
 */
const refused = (call: Promise<unknown>) =>
  expect(call).rejects.toBeInstanceOf(db.ProfileChangedError);

beforeAll(async () => {
  await vault.unlock("self");
  await db.saveIdentity(createIdentity("self"));
});
afterEach(() => setDuress(false));

/** What reads and writes no rows, or needs the connection that only `withDb` gives. */
const WITHOUT_ROWS = [
  ...[core, fieldEnvelope, wipe].flatMap(Object.keys),
  ...["perProfile", "databaseFolder", "databaseFileOf", "primarySlotOf"],
  ...[
    "effectiveContactName",
    "searchableText",
    "textForSearch",
    "reactionsOf",
    "parseDeliveryStatus",
    "nextDeliveryStatus",
    "missedName",
    "deletionJobId",
  ],
  ...["dropJobsOfMessage", "dropJobsOfChat", "dropTextsTo"],
  ...[
    "writeOutboxJob",
    "writeOutboxBatch",
    "removeGroupPicture",
    "writeReceipt",
    "writeJointReceipt",
    "advanceDelivery",
  ],
  ...["addMissingContacts", "addMissingGroups", "addMissingMessages", "addMissingTimers"],
  ...["writeIdentityRow", "saveSecrets"],
];
/**
 * A new export counts as one with rows until it is listed above, so it is tested without further
 * work. The pattern comes first because the list takes in all names from `core`, `withDb` among
 * them.
 */
const hasRows = (name: string) => /^with(Slot)?Db$/.test(name) || !WITHOUT_ROWS.includes(name);

type Call = (...args: string[]) => Promise<unknown>;
const calls = Object.entries(db).filter(
  (entry): entry is [string, Call] => typeof entry[1] === "function" && hasRows(entry[0]),
);

test("the decoy gets at no row, whatever it calls", async () => {
  setDuress(true);
  const outcomes = calls.map(async ([name, call]) => {
    const args = Array.from({ length: call.length }, () => "any");
    const error = await call(...args).catch((thrown: unknown) => thrown);
    // A call that succeeds or fails in another way leaves its name, so the failed test says which
    // one it was.
    return error instanceof db.ProfileChangedError ? [] : [name];
  });
  // Without this, a filter that lets nothing through would pass the next check with an empty list.
  expect(outcomes.length).toBeGreaterThan(50);
  expect((await Promise.all(outcomes)).flat()).toEqual([]);
});

test("what was begun before duress mode, or in it, doesn't come out after the change", async () => {
  const read = () => db.loadMessagesByChat("chat");
  await db.saveMessage({ id: "m", chatId: "chat", direction: "in", body: "real", createdAt: 1 });
  // The first call switches the mode from within its own work, and must be refused although that
  // work itself went through.
  const duringWork = [db.withDb(() => setDuress(true)), read()];
  await Promise.all(duringWork.map(refused));
  const begunInIt = read();
  // The mode is off again before the read can settle, so a check made only at its end would let
  // the row out.
  setDuress(false);
  await refused(begunInIt);
  await refused(db.withSlotDb("other", async () => setDuress(true)));
  setDuress(false);
  expect(await read()).toMatchObject([{ body: "real" }]);
});

test("expired messages go in duress mode too, with their media", async () => {
  const mediaUri = `${files.documentDirectory}media/old.jpg`;
  await files.writeBytes(mediaUri, new Uint8Array(3));
  const expired = { id: "old", chatId: "chat", body: "", createdAt: 1, expiresAt: 2, mediaUri };
  await db.saveMessage({ ...expired, direction: "in" });
  setDuress(true);
  await db.deleteExpiredMessages();
  // Off before the look at the row, which `getMessage` would refuse in duress mode.
  setDuress(false);
  expect(await db.getMessage("old")).toBeNull();
  expect((await files.info(mediaUri)).exists).toBe(false);
});
