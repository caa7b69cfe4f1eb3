/*
 * Checks how an owner whose phone has fallen behind, or has lost the group, gets back what was
 * signed last. A member first hears the newest list and keeps it, then hears the owner write under
 * an older one, and the answer is read from the outbox and applied as the owner. All identities
 * share one database, so group ids differ from case to case and jobs are looked up by group or
 * cleared. The last case skips the member's phone and hands lists straight to `takeOwnGroup`.
 */
import { afterEach, expect, test, vi } from "vitest";
import { createIdentity, type Identity } from "@/crypto/identity";
import { vault } from "@/crypto/vault";
import { getGroup, loadOutboxJobs, loadOwnersList, withDb } from "@/db/local";
import { countChange } from "@/store/groups/roster";
import { signMetadata } from "@/store/groups/signing";
import type { Group } from "@/types/group";
import { applyClaim } from "./metadata";
import { compareWithOwner, takeOwnGroup } from "./ownersList";
import { GROUP_META_BODY, type GroupClaim, groupPayload, parseGroupClaim } from "./payload";
import { removalNotice } from "./removalNotice";
import { isOwnersNewerList } from "./signedList";

/**
 * Counts on through the whole file, so that no two strangers share an id. The table of cases below
 * is built first and takes 0000, which leaves 0001 to 0070 for the members of its first case.
 */
let created = 0;
const createId = () => `BBB-BBBB-${String(created++).padStart(4, "0")}`;

afterEach(() => vi.useRealTimers());

test.each([
  ["small", 0],
  ["large", 70],
])(
  "members of a %s group give its owner the list back that was signed last",
  async (id, others) => {
    await vault.unlock("self");
    // With 0 `givesBack` holds for any size. Otherwise a plain member among 73 would answer only
    // if random * 73 is at most 8, about one time in nine.
    vi.spyOn(Math, "random").mockReturnValue(0); // in a large group not everybody answers
    const owner = createIdentity("self");
    const member = createIdentity("self");
    const { orvelId: added } = createIdentity("self");
    const sender = { orvelId: owner.orvelId, signingKeyB64: owner.signingPublicKeyB64 };
    const strangers = Array.from(
      { length: others },
      (_, i) => `AAA-AAAA-${`${i}`.padStart(4, "0")}`,
    );
    const members = [owner.orvelId, member.orvelId, ...strangers];
    const first = { id: `group_${id}0000`, name: "Hikers", members, createdAt: 1 };
    const ownerKeyB64 = owner.signingPublicKeyB64;
    const founded: Group = { ...first, ...signMetadata(owner, first), ownerKeyB64 };
    const joined = { ...founded, members: [...members, added], rosterVersion: 2 };
    const counted = { ...joined, counts: countChange(founded, joined) };
    const newest: Group = { ...counted, ...signMetadata(owner, counted) };
    const hear = async (group: Group, body = GROUP_META_BODY) => {
      const payload = JSON.parse(await groupPayload(owner, group, { body }, false));
      const claim = parseGroupClaim(payload, owner.orvelId);
      if (claim) await compareWithOwner(member, newest, claim, sender);
    };

    // The founding signature doesn't cover the member added since, so `listIn` refuses the list
    // and nothing is kept.
    await hear({ ...newest, adminSig: founded.adminSig });
    expect(await loadOwnersList(first.id)).toBeNull();
    await hear(newest);
    // An ordinary text, so `tellsPresent` is false for this plain member: the one answer left is
    // the list kept a line before.
    await hear(founded, "from an older backup");
    const job = (await loadOutboxJobs()).find(({ groupId }) => groupId === first.id);
    const claim = parseGroupClaim(JSON.parse(job?.payload ?? "{}"), member.orvelId);
    expect(claim && isOwnersNewerList(founded, claim, owner.signingPublicKeyB64)).toBe(true);
  },
);

test.each([
  ["the same list under a lower version", { rosterVersion: 3 }, []],
  ["somebody else under a lower version", { rosterVersion: 3 }, [createId()]],
  ["a name that another one of the same moment has replaced", { name: "Alps" }, []],
])("an owner with %s gets the list once", async (what, older, others) => {
  vi.useFakeTimers({ toFake: ["Date"] });
  vi.spyOn(Math, "random").mockReturnValue(0);
  await vault.unlock("self");
  const owner = createIdentity("self");
  const member = createIdentity("self");
  const asSender = ({ orvelId, signingPublicKeyB64: signingKeyB64 }: Identity) => {
    return { orvelId, signingKeyB64 };
  };
  const ownerKeyB64 = owner.signingPublicKeyB64;
  const sign = (group: Group): Group => {
    return { ...group, ...signMetadata(owner, group), ownerKeyB64 };
  };
  const members = [owner.orvelId, member.orvelId, ...Array.from({ length: 70 }, createId)];
  // Kept lists are stored by group, so each case needs its own id: the first one becomes
  // "group_thesameli".
  const id = `group_${what.replaceAll(" ", "").slice(0, 9)}`;
  const newest = sign({ id, name: "Hikers", members, createdAt: 1, rosterVersion: 7 });
  const restored = sign({ ...newest, members: [...members, ...others], ...older });

  /** What the member answers. */
  const answerTo = async (group: Group, body: string): Promise<GroupClaim | null> => {
    // An hour is longer than `ANSWERS_PERIOD_MS`, so earlier answers no longer count towards
    // `MAX_ANSWERS`, and a missing answer means that the member had nothing to give back.
    vi.setSystemTime(Date.now() + 3_600_000);
    await withDb((db) => db.execute("DELETE FROM outbox"));
    const claim = parseGroupClaim(
      JSON.parse(await groupPayload(owner, group, { body }, false)),
      owner.orvelId,
    );
    if (claim) await compareWithOwner(member, newest, claim, asSender(owner));
    const [job] = await loadOutboxJobs();
    return job ? parseGroupClaim(JSON.parse(job.payload), member.orvelId) : null;
  };
  // Must come first: it makes the member keep the list that the restored owner is compared with
  // later.
  expect(await answerTo(newest, GROUP_META_BODY)).toBeNull();
  const answer = await answerTo(restored, "a text");
  if (!answer) throw new Error("no answer");
  const healed = await applyClaim(owner, restored, answer, asSender(member));
  // The additional member stays, though the list given back doesn't name them. Where the result is
  // a mix of both lists, `judgeList` puts it under Math.max(3, 7) + 1 = 8, above the kept 7, so
  // the exchange ends.
  expect(healed).toMatchObject({ name: "Hikers", members: restored.members });
  expect(await answerTo(healed, "another text")).toBeNull();
});

test("an owner who knows no group any more takes from a member what the owner has signed, and nothing else", async () => {
  await vault.unlock("self");
  const [owner, member, removed] = [1, 2, 3].map(() => createIdentity("self"));
  if (!owner || !member || !removed) throw new Error("nobody");
  const all = [owner, member, removed].map(({ orvelId }) => orvelId);
  const first = { id: "group_own", name: "Hikers", members: all, createdAt: 1 };
  const founded: Group = { ...first, ...signMetadata(owner, first) };
  const fewer = { ...founded, members: all.slice(0, 2) };
  const counted = { ...fewer, counts: countChange(founded, fewer) };
  const newest: Group = { ...counted, ...signMetadata(owner, counted) };
  const notice = removalNotice(owner, newest, removed.orvelId);
  if (!notice) throw new Error("no notice");
  const told = async (group: Group, by: Identity) => {
    const payload = await groupPayload(by, group, { body: GROUP_META_BODY }, false);
    const claim = parseGroupClaim(JSON.parse(payload), by.orvelId);
    // The sender needs no key: `takeOwnGroup` checks the list against the owner's own one.
    const sender = { orvelId: by.orvelId, signingKeyB64: null };
    return claim && (await takeOwnGroup(owner, claim, sender));
  };
  const people = { ...newest.counts?.people, [removed.orvelId]: 3 };
  // The first list is genuine, but comes from somebody it doesn't name as a member. The third
  // names them again, under counts that the owner's signature doesn't cover. The fourth changes
  // the signed name, and the last is signed with the member's key instead of the owner's.
  for (const [group, by] of [
    [newest, removed],
    [notice, removed],
    [{ ...newest, members: all, counts: { people, info: 0 } }, removed],
    [{ ...newest, name: "Climbers" }, member],
    [{ ...newest, ...signMetadata(member, newest) }, member],
  ] as const) {
    expect(await told(group, by)).toBeNull();
  }
  expect(await getGroup(first.id)).toBeNull();
  await told(newest, member);
  expect(await getGroup(first.id)).toMatchObject({ name: "Hikers", members: newest.members });
  const jobs = (await loadOutboxJobs()).filter(({ groupId }) => groupId === first.id);
  // `applyClaim` starts from a group without members, so nobody counts as removed by this list,
  // and whoever was out before isn't written to.
  expect(jobs.map(({ recipientOrvelId }) => recipientOrvelId)).toEqual([member.orvelId]);
});
