/*
 * Runs the prekey code against the local database and the secure store, with a relay socket that
 * is only simulated. A test sets `answer`, calls `uploadPreKeys` or `ensureDevicePreKeys`, then
 * compares what went out (`uploads`, `emitted`) with what is still stored. Key ids are written as
 * literal numbers, so storage has to be emptied before each test, while the identity is shared by
 * all of them. Deaths of the process and full disks are imitated with SQLite triggers that abort
 * one kind of write, so that the steps before it stay done and those after it never happen.
 */
import { afterEach, beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import { persistPrekeySecretsDurably } from "@/api/registration";
import * as db from "@/db/local";
import { setFault } from "@/platform/faults";
import { secureStore } from "@/platform/secureStore";
import { DAY_MS } from "@/utils/durations";
import { fromB64 } from "@/utils/encoding";
import { openEnvelope } from "./envelope";
import { createIdentity, type Identity } from "./identity";
import {
  ensureDevicePreKeys,
  notePreKeysAccepted,
  type PreKeyRelay,
  persistPqSpkWithReadback,
  preKeyRelay,
  preKeyWaitMs,
  uploadPreKeys,
} from "./prekeys";
import { verifyDetached } from "./primitives";
import { isVaultStored, vault } from "./vault";
import type { SignedPublicPreKey } from "./x3dh";

let own: Identity;
beforeAll(async () => {
  await vault.unlock("self");
  own = createIdentity("self");
});

/**
 * The post-quantum key is optional because an upload leaves it out when its secret could not be
 * saved.
 */
interface Upload {
  deviceId: string;
  signedPreKey: SignedPublicPreKey;
  oneTimePreKeys: { keyId: number }[];
  pqSignedPreKey?: SignedPublicPreKey;
}

/** A relay socket that answers as it is told, and what went over it. */
const uploads: Upload[] = [];
const emitted: Record<string, string>[] = [];
/** Null: it gets lost. */
let answer: Awaited<ReturnType<PreKeyRelay["request"]>> | null;

// Both stores have to be emptied: the next set id is derived from the ids in the database and from
// the mirrored one, so a leftover in either would shift the ids that the tests expect to begin at
// 1.
beforeEach(async () => {
  await db.clearPrekeySecrets();
  for (const item of ["spk.keyId", "opkIds.json"]) await secureStore.deleteItem(`orvel.${item}`);
  uploads.length = 0;
  emitted.length = 0;
  answer = { ok: true };
  preKeyRelay.register(() => ({
    async request(event, body) {
      // The upload is recorded before the answer is decided, so one whose answer gets lost still
      // counts as sent. Fetches get the same `answer` but aren't recorded.
      if (event === "prekeys:upload") uploads.push(body as Upload);
      if (!answer) throw new Error("operation has timed out");
      return answer;
    },
    emit: (_event, body) => void emitted.push(body as Record<string, string>),
  }));
});

afterEach(() => void vi.restoreAllMocks());

/**
 * For an empty list `first` and `last` are undefined and `count` is 0.
 */
const oneTimeIds = (set: { oneTimePreKeys: { keyId: number }[] }) => {
  const ids = set.oneTimePreKeys.map(({ keyId }) => keyId);
  return { first: ids[0], last: ids.at(-1), count: ids.length };
};

describe("the set of a registration", () => {
  it("is made once, signed, and offered until a relay has accepted it", async () => {
    // The second call finds the run of the first in `running` and gets the same promise, hence the
    // same object and not merely an equal one.
    const [set, same] = await Promise.all([ensureDevicePreKeys(own), ensureDevicePreKeys(own)]);
    expect(same).toBe(set);
    expect([set.signedPreKey.keyId, set.pqSignedPreKey.keyId]).toEqual([1, 1]);
    expect(oneTimeIds(set)).toEqual({ first: 1, last: 100, count: 100 });
    for (const { publicKeyB64, signatureB64 } of [set.signedPreKey, set.pqSignedPreKey]) {
      const [key, signature] = [fromB64(publicKeyB64), fromB64(signatureB64)];
      expect(verifyDetached(key, signature, own.signingPublicKey)).toBe(true);
    }
    // The first run has ended and left the map, so this set is rebuilt from storage: equal in
    // content, but another object.
    expect(await ensureDevicePreKeys(own)).toEqual(set);

    // With 1 accepted, set 1 may not be published any more. Set 2 follows, and its one-time ids
    // start after the 100 of the first: 101 to 200.
    await notePreKeysAccepted(own, 1);
    const next = await ensureDevicePreKeys(own);
    expect(next.signedPreKey.keyId).toBe(2);
    expect(oneTimeIds(next)).toEqual({ first: 101, last: 200, count: 100 });
  });

  it("is completed from what is stored", async () => {
    const set = await ensureDevicePreKeys(own);
    // Leaves a set in pieces: no post-quantum secret, no one-time secrets, and a signed prekey
    // stored as plain base64 instead of in its sealed form.
    await db.deletePqSpkSecret(1);
    for (const { keyId } of set.oneTimePreKeys) await db.deleteOpkSecret(keyId);
    const { key } = vault.openStored("self", "x25519prekey", set.signedPreKey.secretStored);
    const legacySecret = vault.exportSecret(key);
    await db.saveSpkSecret(1, Buffer.from(legacySecret).toString("base64"));

    const completed = await ensureDevicePreKeys(own);
    expect(completed.signedPreKey.publicKeyB64).toBe(set.signedPreKey.publicKeyB64);
    // Id 1 isn't reused although its secret is gone: the stored current id still says 1, so
    // `nextSetId` gives 2. One-time keys aren't made anew, since a stored set is offered with
    // those it has left.
    expect(completed.pqSignedPreKey.keyId).toBe(2);
    expect(completed.oneTimePreKeys).toEqual([]);
    // Loading has also written the plain secret back in sealed form, through `saveResealed`.
    expect(isVaultStored((await db.loadSpkSecret(1)) ?? "")).toBe(true);
  });
});

it("starts anew with an identity that takes another one's place", async () => {
  await db.saveIdentity(own);
  await db.saveRatchetSession("peer", "session");
  await uploadPreKeys(own, "phone");
  // Saving the same identity again must change nothing; only a different one clears the accepted
  // id and the sessions.
  await db.saveIdentity(own);
  expect(await db.getAcceptedSpkKeyId()).toBe(1);
  expect(await db.loadRatchetSession("peer")).toBe("session");
  await db.saveIdentity(createIdentity("self"));
  expect(await db.getAcceptedSpkKeyId()).toBeNull();
  expect(await db.loadRatchetSession("peer")).toBeNull();
});

describe("an upload", () => {
  it("leaves the keys that waiting first messages need", async () => {
    for (let set = 1; set <= 8; set++) await uploadPreKeys(own, "phone");
    expect(uploads.map((upload) => upload.signedPreKey.keyId)).toEqual([1, 2, 3, 4, 5, 6, 7, 8]);
    expect(uploads.map((upload) => oneTimeIds(upload).first)).toEqual([
      1, 101, 201, 301, 401, 501, 601, 701,
    ]);
    // Until the eighth was accepted, the seventh was in use.
    expect(await db.prekeyIds("spk")).toEqual([8, 7, 6, 5, 4, 3]);
    expect(await db.prekeyIds("pqspk")).toEqual([8, 7, 6, 5, 4, 3]);
    expect((await db.prekeyIds("opk")).at(-1)).toBe(201);
    for (const [item, isKept] of [
      ["spkSecret.2", false],
      ["spkSecret.3", true],
      ["opkSecret.200", false],
      ["opkSecret.201", true],
    ] as const) {
      // The name is compared along with the result, so that a failure tells which item it was.
      expect([item, (await secureStore.getItem(`orvel.${item}`)) !== null]).toEqual([item, isKept]);
    }
  });

  it("leaves no copy of old keys for good, though the phone has died while they were deleted", async () => {
    for (let set = 1; set <= 6; set++) await uploadPreKeys(own, "phone");
    // Set 7 makes set 1 expire. The rows of kind `spk` go first, then the trigger aborts the
    // deletion of `pqspk`, so the mirrored copies are never reached.
    await db.withDb((connection) =>
      connection.execute(
        `CREATE TEMP TRIGGER killed BEFORE DELETE ON prekey_secrets
         WHEN OLD.kind = 'pqspk' BEGIN SELECT RAISE(ABORT, 'killed'); END`,
      ),
    );
    await uploadPreKeys(own, "phone");
    await db.withDb((connection) => connection.execute("DROP TRIGGER killed"));
    expect(await db.prekeyIds("spk")).not.toContain(1);
    expect(await secureStore.getItem("orvel.spkSecret.1")).not.toBeNull();
    // Set 8 finds only 2 among the expired rows, as 1 has no row any more. The copy of 1 goes
    // nonetheless, because the mirror is also given the border, 3, and not just the list.
    await uploadPreKeys(own, "phone");
    expect(await secureStore.getItem("orvel.spkSecret.1")).toBeNull();
  });

  it("that the relay refuses is repeated, and costs no new keys", async () => {
    await uploadPreKeys(own, "phone");
    answer = { ok: false };
    for (let attempt = 0; attempt < 3; attempt++) {
      await expect(uploadPreKeys(own, "phone")).rejects.toThrow("failed to upload prekeys");
    }
    // A registration would offer the refused set 2 as well, since a refusal takes it off the
    // unanswered ones.
    expect((await ensureDevicePreKeys(own)).signedPreKey.keyId).toBe(2);
    answer = { ok: true };
    await uploadPreKeys(own, "phone");
    const sent = uploads.map((upload) => [upload.signedPreKey.keyId, oneTimeIds(upload).first]);
    // Set 1 once, then set 2 four times: three refusals and the attempt that was accepted, each
    // with the same one-time keys from 101 on.
    expect(sent).toEqual([[1, 1], ...Array(4).fill([2, 101])]);
    // Other devices are told after an acceptance only, so once for set 1 and once for set 2.
    expect(emitted).toHaveLength(2);
  });

  it.each([
    ["has it, needs no other", 1, [1]],
    ["hasn't, gets it once more", 2, [1, 1]],
  ])("without an answer, of which the relay says that it %s", async (_, offered, sent) => {
    answer = null;
    await expect(uploadPreKeys(own, "phone")).rejects.toThrow("timed out");
    const [upload] = uploads;
    // Has the same key id as the one sent, so the outcome rests on comparing public keys. Taken by
    // id alone, another phone's key would pass for this one's.
    const another = { ...upload?.signedPreKey, publicKeyB64: "of another phone" };
    answer = { ok: true, bundle: { signedPreKey: offered === 1 ? upload?.signedPreKey : another } };
    await uploadPreKeys(own, "phone");
    expect(uploads.map(({ signedPreKey }) => signedPreKey.keyId)).toEqual(sent);
    expect(await db.getAcceptedSpkKeyId()).toBe(1);
    // Told once in both cases: while the lost answer is settled, or after the second upload.
    expect(emitted).toHaveLength(1);
  });

  it("without an answer isn't repeated, and the next one waits, longer each time", async () => {
    let now = Date.now();
    // The clock stands still unless the test moves it, which makes the waits exact.
    vi.spyOn(Date, "now").mockImplementation(() => now);
    await uploadPreKeys(own, "phone");
    answer = null;
    const waitsMin: number[] = [];
    for (let attempt = 0; attempt < 7; attempt++) {
      await expect(uploadPreKeys(own, "phone")).rejects.toThrow("timed out");
      const waitMs = await preKeyWaitMs();
      waitsMin.push(waitMs / 60_000);
      // One millisecond before the wait is over an upload returns without sending anything. The
      // millisecond added after it lets the next attempt through.
      now += waitMs - 1;
      await uploadPreKeys(own, "phone");
      now += 1;
    }
    // Each wait is six times the last, up to a day: 1296 · 6 would be 7776 minutes, so 1440 stands
    // instead.
    expect(waitsMin).toEqual([1, 6, 36, 216, 1296, 1440, 1440]);
    expect(uploads.map(({ signedPreKey }) => signedPreKey.keyId)).toEqual([1, 2, 3, 4, 5, 6, 7, 8]);
    // Set 8 is still unanswered and can't be offered again, so set 9 is made and stored here. The
    // upload below then sends that one.
    expect((await ensureDevicePreKeys(own)).signedPreKey.keyId).toBe(9);

    now -= 2 * DAY_MS; // a clock that was wrong holds nobody up
    answer = { ok: true };
    // The relay answers again, but names no bundle. None of the sets 2 to 8 matches, they are
    // noted as refused, and with that the wait is gone.
    await uploadPreKeys(own, "phone");
    expect(await preKeyWaitMs()).toBe(0);
    // What expires is reckoned from the set accepted before, which is 1, and not from 9, so
    // nothing is deleted.
    expect(await db.prekeyIds("spk")).toEqual([9, 8, 7, 6, 5, 4, 3, 2, 1]); // any may be in use
    expect(await db.getAcceptedSpkKeyId()).toBe(9);
  });

  it("is followed by the next one though the phone has died while its answer was noted", async () => {
    // Set 1 is noted as accepted, but the write of its time fails, and so it still stands among
    // the unanswered sets.
    await db.withDb((connection) =>
      connection.execute(
        `CREATE TEMP TRIGGER killed BEFORE INSERT ON prekey_secrets
         WHEN NEW.kind = 'spkcreated' BEGIN SELECT RAISE(ABORT, 'killed'); END`,
      ),
    );
    await uploadPreKeys(own, "phone");
    await db.withDb((connection) => connection.execute("DROP TRIGGER killed"));
    // The relay hands out set 1. If that were settled once more, the upload would end there, and
    // set 2 would never be sent.
    answer = { ok: true, bundle: { signedPreKey: uploads[0]?.signedPreKey } };
    // The leftover entry still counts for the wait, which is a day at most.
    vi.spyOn(Date, "now").mockReturnValue(Date.now() + DAY_MS);
    await uploadPreKeys(own, "phone");
    expect(uploads.map(({ signedPreKey }) => signedPreKey.keyId)).toEqual([1, 2]);
  });

  it("counts as the newest, whatever was made after it", async () => {
    await uploadPreKeys(own, "phone");
    const uploadedAt = await db.getSpkCreatedAt();
    // With the clock a day on, a time written by mistake would differ from the first one.
    vi.spyOn(Date, "now").mockReturnValue(Date.now() + DAY_MS);
    await persistPrekeySecretsDurably(await ensureDevicePreKeys(own));
    expect(await db.getSpkCreatedAt()).toBe(uploadedAt);
  });

  it("hands the new signed prekey to the user's other devices", async () => {
    await uploadPreKeys(own, "phone");
    const [sent] = emitted;
    expect(sent).toMatchObject({ to: own.orvelId, selfCopy: true, wakeHint: "silent" });
    const box = { ciphertextB64: sent?.ciphertext ?? "", nonceB64: sent?.nonce ?? "" };
    // The envelope is addressed to the user's own identity, so its own key pair opens it.
    const inner = openEnvelope(box, own.publicKey, own.secretKey);
    const { spkId, spkSecretB64 } = inner?.deviceSync ?? { spkSecretB64: "" };
    const { key } = vault.openStored("self", "x25519prekey", spkSecretB64);
    expect(spkId).toBe(1);
    expect(Buffer.from(key.publicKey).toString("base64")).toBe(
      uploads[0]?.signedPreKey.publicKeyB64,
    );
  });

  it("reaches the other devices before its answer is noted: the phone may die meanwhile", async () => {
    const toldAtWrites = new Set<number>();
    // Wraps the database writes and notes how many envelopes had gone out at each. Writes before
    // the upload are left out, as they save the keys. A single write ahead of the envelope would
    // add a 0 to the set.
    setFault("sqlite.run", async (write) => {
      if (uploads.length > 0) toldAtWrites.add(emitted.length);
      return write();
    });
    // The fault isn't a mock, so `restoreAllMocks` would leave it in place for the tests that
    // follow.
    await uploadPreKeys(own, "phone").finally(() => setFault("sqlite.run", null));
    expect([...toldAtWrites]).toEqual([1]);
  });

  it("publishes no key whose secret was not saved", async () => {
    const full = () => {
      throw new Error("disk full");
    };
    // Signed prekeys can still be saved. An upload goes on with those alone, without one-time keys
    // and without the post-quantum key.
    await db.withDb((connection) =>
      connection.execute(
        `CREATE TEMP TRIGGER full BEFORE INSERT ON prekey_secrets
         WHEN NEW.kind IN ('opk', 'pqspk') BEGIN SELECT RAISE(ABORT, 'disk full'); END`,
      ),
    );
    await uploadPreKeys(own, "phone");
    expect(uploads[0]?.oneTimePreKeys).toEqual([]);
    expect(uploads[0]).not.toHaveProperty("pqSignedPreKey");
    // A registration is stricter: it needs the post-quantum key and fails without it.
    await expect(ensureDevicePreKeys(own)).rejects.toThrow("[persistPqSpk]");
    await db.withDb((connection) => connection.execute("DROP TRIGGER full"));

    // These throw at once instead of returning a rejected promise, and must still come out as a
    // rejection with the prefix.
    const repository = { savePqSpkSecret: full, loadPqSpkSecret: full, setPqSpkKeyId: full };
    await expect(persistPqSpkWithReadback(repository, 1, "AA==")).rejects.toThrow(
      "[persistPqSpk] Error: disk full",
    );
    // Saving seems to work, but another value is read back. It is tried twice, then given up with
    // false, and the key id isn't set, so nothing points to a secret that isn't there.
    const forgetful = {
      savePqSpkSecret: vi.fn(async () => {}),
      loadPqSpkSecret: async () => "AQ==",
      setPqSpkKeyId: vi.fn(async () => {}),
    };
    expect(await persistPqSpkWithReadback(forgetful, 1, "AA==")).toBe(false);
    expect(forgetful.savePqSpkSecret).toHaveBeenCalledTimes(2);
    expect(forgetful.setPqSpkKeyId).not.toHaveBeenCalled();
  });

  it("does nothing while there is no relay socket", async () => {
    preKeyRelay.register(() => null);
    await uploadPreKeys(own, "phone");
    // Nothing is generated without a socket, so no id is used up either.
    expect(await db.prekeyIds("spk")).toEqual([]);
  });
});
