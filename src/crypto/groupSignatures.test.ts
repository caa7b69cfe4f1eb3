/*
 * Pins the exact text behind each kind of signed group statement, then checks that a signature
 * holds only for the data and key it was made with. Phones rebuild these bytes themselves, so one
 * changed character would make them refuse each other's signatures.
 */
import { expect, test } from "vitest";
import { fromB64, fromUtf8, toB64 } from "@/utils/encoding";
import {
  canonicalGroupBytes,
  canonicalGroupBytesV2,
  canonicalGroupDissolveBytes,
  canonicalGroupGovBytes,
  computeRosterHash,
  signGroupMetadata,
  verifyGroupMetadata,
} from "./groupSignatures";
import { createIdentity } from "./identity";
import { vault } from "./vault";

await vault.unlock("self");
const { signingSecretKey, signingPublicKeyB64 } = createIdentity();
/**
 * The quotes, line break and emoji pin the JSON escaping, and the unsorted members show that the
 * signed list is sorted.
 */
const group = { groupId: "group_1", groupName: 'A "b"\n😀', members: ["B", "A"], createdAt: 5 };

test("the signed bytes are the same on every phone", () => {
  // Signed by fixed position, not in the order written here: the expected list has both "everyone"
  // values first.
  const permissions = {
    whoCanEditInfo: "admins",
    whoCanInvite: "everyone",
    whoCanSend: "everyone",
    whoCanCall: "admins",
  } as const;
  const cases: [Uint8Array, string][] = [
    [canonicalGroupBytes(group), '["orvel.group.v1","group_1","A \\"b\\"\\n😀",["A","B"],5]'],
    [
      canonicalGroupBytesV2({ ...group, rosterHash: "ab", rosterVersion: 2 }),
      '["orvel.group.v2","group_1","A \\"b\\"\\n😀","ab",2,5]',
    ],
    [
      canonicalGroupGovBytes({
        groupId: "group_1",
        ownerId: "O",
        admins: [],
        moderators: ["M"],
        permissions,
        govVersion: 3,
      }),
      '["orvel.group.gov.v1","group_1","O",[],["M"],["everyone","everyone","admins","admins"],3]',
    ],
    [
      canonicalGroupDissolveBytes({ groupId: "group_1", adminId: "O", createdAt: 5 }),
      '["orvel.group.dissolve.v1","group_1","O",5]',
    ],
  ];
  for (const [bytes, text] of cases) expect(fromUtf8(bytes)).toBe(text);
  expect(computeRosterHash(["A", "B"])).toBe(computeRosterHash(["B", "A"]));
});

test("only the signer's own statement holds", () => {
  const signature = signGroupMetadata(group, signingSecretKey);
  const verify = verifyGroupMetadata;
  // Another order of members still verifies, because both orders are signed as ["A","B"].
  expect(verify({ ...group, members: ["A", "B"] }, signature, signingPublicKeyB64)).toBe(true);
  const short = toB64(fromB64(signature).slice(1));
  // Each case must give false without throwing, even null members, a 63-byte signature or a
  // 31-byte key. The text "5" differs from the number 5 once written as JSON.
  const refused: Parameters<typeof verify>[] = [
    [{ ...group, groupName: "A" }, signature, signingPublicKeyB64],
    [{ ...group, createdAt: "5" as unknown as number }, signature, signingPublicKeyB64],
    [{ ...group, members: null as unknown as string[] }, signature, signingPublicKeyB64],
    [group, short, signingPublicKeyB64],
    [group, "no base64", signingPublicKeyB64],
    [group, signature, toB64(new Uint8Array(31))],
  ];
  for (const statement of refused) expect(verify(...statement)).toBe(false);
});
