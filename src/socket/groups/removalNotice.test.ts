/*
 * Takes a removal notice along its whole way: the owner signs it, groupPayload turns it into text,
 * parseGroupClaim reads that back, and applyClaim weighs it against the group as the reader knows
 * it. That knowledge has drifted in both tests, because entries in it are put down to Dora, who
 * isn't among the members the owner signed. The results show who is out afterwards and who stays.
 */
import { expect, test } from "vitest";
import { createIdentity, type Identity } from "@/crypto/identity";
import { vault } from "@/crypto/vault";
import { signMetadata } from "@/store/groups/signing";
import type { Group } from "@/types/group";
import { applyClaim } from "./metadata";
import { GROUP_META_BODY, groupPayload, parseGroupClaim } from "./payload";
import { removalNotice } from "./removalNotice";

test("a removal ends what a former admin has told the removed one, and takes nobody else back", async () => {
  await vault.unlock("self");
  const create = () => createIdentity("self");
  const [owner, ben, carla, dora, emil] = [create(), create(), create(), create(), create()];
  const ids = [owner, ben, emil].map(({ orvelId }) => orvelId);
  const people = Object.fromEntries(ids.map((id) => [id, 1]));
  const first: Group = {
    id: "group_notice000",
    name: "Hikers",
    members: ids,
    createdAt: 1,
    counts: { info: 0, people: { ...people, [carla.orvelId]: 2 } },
    ownerKeyB64: owner.signingPublicKeyB64,
  };
  const group = { ...first, ...signMetadata(owner, first) };
  // The notice lists the owner as its only member, with the counts 1 for the owner and 2 for
  // Carla. Without a fourth argument it carries no roles.
  const notice = removalNotice(owner, group, carla.orvelId);
  if (!notice) throw new Error("no notice");
  const payload = await groupPayload(owner, notice, { body: GROUP_META_BODY }, false);

  /** Where Dora, who is no admin any more, has added Emil, and somebody else. */
  const hear = async (reader: Identity, sender: Identity, added: Record<string, number>) => {
    const claim = parseGroupClaim(JSON.parse(payload), sender.orvelId);
    if (!claim) throw new Error("no claim");
    // Emil's entry is Dora's too, so a notice that reached beyond Carla would cost him his place.
    const changed = [emil.orvelId, ...Object.keys(added)].map((id) => [id, dora.orvelId]);
    const changedBy = Object.fromEntries(changed);
    const counts = { info: 0, people: { ...people, ...added }, changedBy };
    const known = { ...group, members: Object.keys(counts.people), counts };
    const messenger = { orvelId: sender.orvelId, signingKeyB64: sender.signingPublicKeyB64 };
    return applyClaim(reader, known, claim, messenger);
  };
  // Her 47 is far above the 2 in the notice, so the removal can't come from the higher count
  // winning. The notice's empty name must not replace Hikers either.
  const atCarla = await hear(carla, owner, { [carla.orvelId]: 47 });
  expect(atCarla).toMatchObject({ name: "Hikers", members: ids, removed: true });
  // Carla passes on the owner's notice. It holds no count for Ben, so he stays.
  const atBen = await hear(ben, carla, { [ben.orvelId]: 3 });
  expect(atBen.members.toSorted()).toEqual(ids.toSorted());
});

test("a removal also ends what an admin has told who has left the group since", async () => {
  await vault.unlock("self");
  const create = () => createIdentity("self");
  const [owner, ben, carla, dora] = [create(), create(), create(), create()];
  const first: Group = {
    id: "group_notice001",
    name: "Hikers",
    members: [owner.orvelId, ben.orvelId],
    createdAt: 1,
    adminId: owner.orvelId,
    admins: [ben.orvelId, dora.orvelId],
    govVersion: 7,
    counts: { info: 0, people: { [dora.orvelId]: 2, [carla.orvelId]: 2 } },
  };
  const group = { ...first, ...signMetadata(owner, first) };
  // Given known roles, the notice tells admins as well: Dora isn't in members and is filtered out,
  // Ben is left, and govVersion becomes 7 - 1 = 6.
  const notice = removalNotice(owner, group, carla.orvelId, group);
  if (!notice) throw new Error("no notice");
  const payload = await groupPayload(owner, notice, { body: GROUP_META_BODY }, false);
  const claim = parseGroupClaim(JSON.parse(payload), owner.orvelId);
  if (!claim) throw new Error("no claim");
  const counts = {
    info: 0,
    people: { [dora.orvelId]: 1, [carla.orvelId]: 47 },
    changedBy: { [carla.orvelId]: dora.orvelId },
  };
  const members = [...first.members, dora.orvelId, carla.orvelId];
  const messenger = { orvelId: owner.orvelId, signingKeyB64: owner.signingPublicKeyB64 };
  const misled = { ...group, members, counts };
  expect(await applyClaim(carla, misled, claim, messenger)).toMatchObject({
    removed: true,
    admins: [ben.orvelId],
  });
});
