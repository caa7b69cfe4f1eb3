import { expect, test, vi } from "vitest";
import { createIdentity } from "@/crypto/identity";
import { vault } from "@/crypto/vault";
import { loadOutboxJobs, loadOwnersList } from "@/db/local";
import { countChange } from "@/store/groups/roster";
import { signMetadata } from "@/store/groups/signing";
import type { Group } from "@/types/group";
import { compareWithOwner } from "./ownersList";
import { isOwnNewerList } from "./ownList";
import { GROUP_META_BODY, groupPayload, parseGroupClaim } from "./payload";

test.each([
  ["small", 0],
  ["large", 70],
])(
  "members of a %s group give its owner the list back that was signed last",
  async (id, others) => {
    await vault.unlock("self");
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
    const founded: Group = { ...first, ...signMetadata(owner, first) };
    const joined = { ...founded, members: [...members, added], rosterVersion: 2 };
    const counted = { ...joined, counts: countChange(founded, joined) };
    const newest: Group = { ...counted, ...signMetadata(owner, counted) };
    const hear = async (group: Group, body = GROUP_META_BODY) => {
      const payload = JSON.parse(await groupPayload(owner, group, { body }, false));
      const claim = parseGroupClaim(payload, owner.orvelId);
      if (claim) await compareWithOwner(member, newest, claim, sender);
    };

    await hear({ ...newest, adminSig: founded.adminSig });
    expect(await loadOwnersList(first.id)).toBeNull();
    await hear(newest);
    await hear(founded, "from an older backup");
    const job = (await loadOutboxJobs()).find(({ groupId }) => groupId === first.id);
    const claim = parseGroupClaim(JSON.parse(job?.payload ?? "{}"), member.orvelId);
    expect(claim && isOwnNewerList(owner, founded, claim)).toBe(true);
  },
);
