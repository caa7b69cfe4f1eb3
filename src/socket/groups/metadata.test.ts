/*
 * Plays several phones of one group in a single local database: a payload built as one identity is
 * parsed into a claim and handed to `compareWithOwner` or `applyClaim` as another. In the first
 * case, what the moderator's phone queues becomes what the restored owner's phone hears, so the
 * shared outbox is emptied between the two. The second case feeds in an old text and expects the
 * newer name to stay.
 */
import { expect, test } from "vitest";
import { createIdentity } from "@/crypto/identity";
import { vault } from "@/crypto/vault";
import { loadJobPayload, loadOutboxJobs, saveOwnersList, withDb } from "@/db/local";
import { countChange, countsOf } from "@/store/groups/roster";
import { signGovernance, signMetadata } from "@/store/groups/signing";
import type { Group } from "@/types/group";
import { applyClaim } from "./metadata";
import { compareWithOwner } from "./ownersList";
import { GROUP_META_BODY, groupPayload, parseGroupClaim } from "./payload";

test("a restored owner hears from a moderator who is out, and tells them nothing new before", async () => {
  await vault.unlock("self");
  const [owner, mod, carla, eve] = Array.from({ length: 4 }, () => createIdentity("self"));
  if (!owner || !mod || !carla || !eve) throw new Error("nobody");
  const first: Group = {
    id: "group_metadata0",
    name: "Friends",
    members: [owner, mod, carla].map(({ orvelId }) => orvelId),
    createdAt: 1,
    adminId: owner.orvelId,
    moderators: [mod.orvelId],
    ownerKeyB64: owner.signingPublicKeyB64,
  };
  const backup = { ...first, ...signMetadata(owner, first), ...signGovernance(owner, first) };
  const members = [owner, mod, eve].map(({ orvelId }) => orvelId);
  const changed = { ...backup, name: "Safe house", members };
  const counted = { ...changed, counts: countChange(backup, changed) };
  const present = { ...counted, ...signMetadata(owner, counted) };
  const { name, counts, adminSig, countsSig = "" } = present;
  // Has to be kept before the owner is heard: without it `compareWithOwner` has nothing to give
  // back, and only the moderator's own list would go out.
  await saveOwnersList(first.id, { name, members, counts, rosterVersion: 1, adminSig, countsSig });

  const asSender = ({ orvelId, signingPublicKeyB64: signingKeyB64 }: typeof owner) => {
    return { orvelId, signingKeyB64 };
  };
  /** What waits, oldest first, by whom it goes to. */
  const takeJobs = async () => {
    const jobs = await loadOutboxJobs();
    const payloads = await Promise.all(jobs.map(loadJobPayload));
    // Both phones queue here, so what stayed would later pass for messages of the owner.
    await withDb((db) => db.execute("DELETE FROM outbox"));
    return jobs.map(({ recipientOrvelId }, i) => ({ to: recipientOrvelId, text: payloads[i] }));
  };
  const claimOf = (text: string | null | undefined, senderId: string) => {
    const claim = parseGroupClaim(JSON.parse(text ?? "{}"), senderId);
    if (!claim) throw new Error("no claim");
    return claim;
  };

  const shown = await groupPayload(owner, backup, { body: GROUP_META_BODY }, false);
  await compareWithOwner(mod, present, claimOf(shown, owner.orvelId), asSender(owner));
  const answers = (await takeJobs()).filter(({ to }) => to === owner.orvelId);
  const claims = answers.map(({ text }) => claimOf(text, mod.orvelId));
  // `giveBack` comes before the moderator's own list. Both arrive from the moderator, but the
  // first still has the owner as its signer.
  expect(claims.map(({ signerId }) => signerId)).toEqual([owner.orvelId, mod.orvelId]);

  // The second one alone, as if the first were lost.
  const [, ofMod] = claims;
  if (!ofMod) throw new Error("no answer");
  const heard = await applyClaim(owner, backup, ofMod, asSender(mod));
  expect(heard.name).toBe("Safe house");
  expect(countsOf(heard).people[eve.orvelId]).toBe(3);
  const told = await takeJobs();
  // `carla` gets nothing: the moderator's list leaves her out under a higher count, which can't
  // remove her, but makes `isSaidOut` hold the news back from her.
  expect(told.map(({ to }) => to).toSorted()).toEqual([mod.orvelId, eve.orvelId].toSorted());
});

test("a late text to a large group, whose owner's app counts nothing, brings no old name back", async () => {
  await vault.unlock("self");
  const [owner, carla] = [createIdentity("self"), createIdentity("self")];
  const others = Array.from({ length: 70 }, (_, i) => `AAA-AAAA-${String(i).padStart(4, "0")}`);
  const before: Group = {
    id: "group_metadata1",
    name: "Walkers",
    members: [owner.orvelId, carla.orvelId, ...others],
    createdAt: 1,
    adminId: owner.orvelId,
    ownerKeyB64: owner.signingPublicKeyB64,
  };
  const renamed = { ...before, name: "Hikers" };
  const present = { ...renamed, ...signMetadata(owner, renamed) };
  // The owner's signature is as good here as on `present`, so it can't tell the old name from the
  // new one.
  const written = { ...before, ...signMetadata(owner, before) };
  // Without the counts nothing in the text shows that its name is the older one.
  const { counts: _, ...late } = JSON.parse(await groupPayload(owner, written, { body: "Hello" }));
  const claim = parseGroupClaim(late, owner.orvelId);
  if (!claim) throw new Error("no claim");
  const sender = { orvelId: owner.orvelId, signingKeyB64: owner.signingPublicKeyB64 };
  expect((await applyClaim(carla, present, claim, sender, true)).name).toBe("Hikers");
});
