/*
 * Saves prekey secrets, then spoils single rows by hand to see how the loaders treat a secret that
 * can't be opened.
 */
import { expect, test } from "vitest";
import {
  getSpkKeyId,
  loadAllOpkSecrets,
  loadLatestSpkSecret,
  loadOpkSecret,
  saveOpkSecret,
  saveSpkSecret,
  setSpkKeyId,
  withDb,
} from "./local";

test("the newest signed prekey counts, and never an older one in its place", async () => {
  expect(await loadLatestSpkSecret()).toBeNull();
  for (const id of [2, 7, 5]) await saveSpkSecret(id, `secret ${id}`);
  expect(await loadLatestSpkSecret()).toEqual({ keyId: 7, b64: "secret 7" });
  // Has no `kind` because only signed prekeys are stored so far. Key 5 can still be opened, so the
  // null below shows that it doesn't step in for 7.
  await withDb((db) => db.run("UPDATE prekey_secrets SET secret_b64 = 'encv1:x' WHERE key_id = 7"));
  expect(await loadLatestSpkSecret()).toBeNull();
});

test("one-time prekeys: old plain rows read, unreadable ones are left out", async () => {
  // Saved out of order, so that the list below proves the sorting by key id.
  for (const id of [3, 1, 2]) await saveOpkSecret(id, `secret ${id}`);
  await withDb((db) =>
    db.execute(`UPDATE prekey_secrets SET secret_b64 = 'plain' WHERE kind = 'opk' AND key_id = 3;
      UPDATE prekey_secrets SET secret_b64 = 'encv1:x' WHERE kind = 'opk' AND key_id = 2`),
  );
  expect([...(await loadAllOpkSecrets())]).toEqual([
    [1, "secret 1"],
    [3, "plain"],
  ]);
  expect(await loadOpkSecret(2)).toBeNull();
});

test("numbers", async () => {
  expect(await getSpkKeyId()).toBeNull();
  await setSpkKeyId(3);
  expect(await getSpkKeyId()).toBe(3);
});
