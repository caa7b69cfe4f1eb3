/*
 * Feeds links, a bare ID and unusable texts to readScannedCode and checks the kind and the fields
 * that come back.
 */
import { expect, test } from "vitest";
import { createIdentity } from "@/crypto/identity";
import { vault } from "@/crypto/vault";
import { encodeGroupInviteLinkUniversal, encodeIdentityLink } from "@/net/inviteLinks";
import { readScannedCode } from "./scannedCode";

// The rows of the table are built while the module loads, so the identity has to be ready by then.
await vault.unlock("self");
const { orvelId, publicKeyB64 } = createIdentity();
/**
 * The slash in the name has to survive both encoding and parsing.
 */
const invite = { groupId: "g1", groupName: "A/B", adminId: orvelId };

test.each([
  [
    encodeIdentityLink({ orvelId, publicKeyB64 }),
    { kind: "identity", link: { orvelId, publicKeyB64 } },
  ],
  [orvelId, { kind: "orvelId", orvelId }],
  [`CORVANE: ${orvelId.toLowerCase()} `, { kind: "orvelId", orvelId }],
  [encodeGroupInviteLinkUniversal(invite), { kind: "group", invite }],
  [`corvane://v1/${orvelId}/abc`, { kind: "unknown" }],
  ["https://example.org", { kind: "unknown" }],
])("the code %s is understood", (text, expected) => {
  // Fields that a row doesn't list, such as a relay in the link, don't fail the match.
  expect(readScannedCode(text)).toMatchObject(expected);
});
