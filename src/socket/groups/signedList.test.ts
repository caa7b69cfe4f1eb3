/*
 * Builds three states of one group, before somebody joins, with them in it and after they are out,
 * and checks against which of them the owner's signed list of the middle one still counts as news.
 */
import { expect, test } from "vitest";
import { createIdentity } from "@/crypto/identity";
import { vault } from "@/crypto/vault";
import { countChange } from "@/store/groups/roster";
import { signMetadata } from "@/store/groups/signing";
import type { Group } from "@/types/group";
import { groupPayload, parseGroupClaim } from "./payload";
import { isOwnersNewerList } from "./signedList";

test("a list is its owner's only with the counts that the owner has signed", async () => {
  await vault.unlock("self");
  const owner = createIdentity("self");
  const { orvelId: removed } = createIdentity("self");
  const first = { id: "group_1", name: "Hikers", members: [owner.orvelId], createdAt: 1 };
  const founded: Group = { ...first, ...signMetadata(owner, first) };
  const joined = { ...founded, members: [owner.orvelId, removed] };
  const counted = { ...joined, counts: countChange(founded, joined) };
  const signed = { ...counted, ...signMetadata(owner, counted) };
  // Keeps the signatures of the list before it. That does no harm, as isOwnersNewerList checks
  // only the claim's signature, not the stored group's.
  const later = { ...signed, members: founded.members };
  const now = { ...later, counts: countChange(signed, later) };

  const claimOf = async (group: Group) =>
    parseGroupClaim(JSON.parse(await groupPayload(owner, group, { body: "" }, false)), removed);
  const isTaken = async (stored: Group, told: Group) => {
    // A claim that can't be parsed gives null, which fails toBe(false) instead of passing for a
    // refusal.
    const claim = await claimOf(told);
    return claim && isOwnersNewerList(stored, claim, owner.signingPublicKeyB64);
  };
  expect(await isTaken(founded, signed)).toBe(true);
  expect(await isTaken(now, signed)).toBe(false);
  // Put in after signing, so countsSig no longer fits.
  const raised = { people: { [owner.orvelId]: 1, [removed]: 3 }, info: 0 };
  expect(await isTaken(now, { ...signed, counts: raised })).toBe(false);
});
