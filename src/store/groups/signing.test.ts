/*
 * Signs a group's governance twice, first under a false relay time and then under the real one,
 * and checks that the version stays a safe integer and still rises.
 */
import { expect, test } from "vitest";
import { createIdentity } from "@/crypto/identity";
import { vault } from "@/crypto/vault";
import { learnRelayTime } from "@/net/relayClock";
import type { Group } from "@/types/group";
import { signGovernance } from "./signing";

const relaySays = (now: number) =>
  learnRelayTime(JSON.stringify({ error: "stale_signature", now }));

test.each([8.64e15, 2 ** 53, 1e300])(
  "an owner whose relay has lied about the time can still take a role back: %d",
  async (lie) => {
    await vault.unlock("self");
    const owner = createIdentity();
    const { orvelId: adminId } = owner;
    const group: Group = { id: "g", name: "Friends", members: [adminId], createdAt: 1, adminId };
    relaySays(lie);
    const given = signGovernance(owner, group);
    relaySays(Date.now());
    // Spreading `given` in hands over its version. Without it the second would come from the real
    // clock alone and fall below the first, which was signed far in the future.
    const takenBack = signGovernance(owner, { ...group, ...given });
    const versions = [given, takenBack].map((one) => one?.govVersion ?? 0);
    expect(versions.every(Number.isSafeInteger)).toBe(true); // members ignore any other
    expect(versions[1]).toBeGreaterThan(versions[0] ?? 0);
  },
);
