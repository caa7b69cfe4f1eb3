/*
 * Checks that identity and group links come back from the parsers as the encoders got them, in the
 * app's scheme and in the web form, alone and in the middle of a message. Tables add other
 * spellings that are accepted and links that are refused. The tests share one key with the id
 * derived from it, and build good and bad links from these same parts.
 */
import { describe, expect, it } from "vitest";
import { UNIVERSAL_LINK_HOST } from "@/config";
import { deriveOrvelId } from "@/crypto/orvelId";
import { toB64 } from "@/utils/encoding";
import {
  encodeGroupInviteLink,
  encodeGroupInviteLinkUniversal,
  encodeIdentityLink,
  encodeIdentityQR,
  findGroupInvite,
  findIdentityLink,
  parseGroupInviteLink,
  parseIdentityQR,
  universalToScheme,
} from "./inviteLinks";

const publicKey = new Uint8Array(32).fill(251); // its base64 holds "+" and "/"
const orvelId = deriveOrvelId(publicKey);
const publicKeyB64 = toB64(publicKey);
const relay = { onion: `${"a".repeat(56)}.onion` };
/**
 * Another 32 bytes than the public key, so it also serves as a well-formed key that doesn't belong
 * to the id.
 */
const mailboxRootB64 = toB64(new Uint8Array(32).fill(255));
/**
 * The nulls are written out because the parser gives them too: one object is both the input and
 * the expected result.
 */
const official = { orvelId, publicKeyB64, relay: null, mailboxRootB64: null };
const selfHosted = { orvelId, publicKeyB64, relay, mailboxRootB64 };
const longKey = toB64(new Uint8Array(33).fill(251)); // as many characters as a key
const key = encodeURIComponent(publicKeyB64);
const root = encodeURIComponent(mailboxRootB64);

describe("identity links", () => {
  it("are read as they were written, on both kinds of relay and in both forms", () => {
    for (const address of [official, selfHosted]) {
      for (const encode of [encodeIdentityQR, encodeIdentityLink]) {
        expect(parseIdentityQR(encode(address))).toEqual(address);
      }
    }
    // Without a relay the mailbox root is left out, and the link is a plain v1.
    expect(encodeIdentityQR({ ...official, mailboxRootB64 })).toBe(
      `corvane://v1/${orvelId}/${key}`,
    );
    // An empty root counts as a missing one.
    expect(() => encodeIdentityLink({ ...selfHosted, mailboxRootB64: "" })).toThrow(
      "encodeIdentityLink: a custom relay address needs the mailbox root",
    );
  });

  // The first row has spaces around the id and, escaped, around the key, and the id in small
  // letters. The second has the onion address in capitals and with a port. Both give the same
  // address as the usual spelling.
  it.each([
    [`corvane://v1/ ${orvelId.toLowerCase()} /%20${key}%20`, official],
    [`corvane://v2/${orvelId}/${key}/${relay.onion.toUpperCase()}:80/${root}`, selfHosted],
  ])("may be written in other ways: %s", (link, address) => {
    expect(parseIdentityQR(link)).toEqual(address);
  });

  it.each([official, selfHosted])("are found in a message: %o", (address) => {
    for (const encode of [encodeIdentityQR, encodeIdentityLink]) {
      const link = encode(address);
      // In the second text a word follows the link without a gap, in the third a bracket and a
      // full stop. None of it may end up in the key.
      for (const text of [`Add me: ${link}\nGet it: x`, `Add me: ${link}Get it`, `(${link}).`]) {
        expect(findIdentityLink(text)).toEqual(address);
      }
    }
    // An id without a key is no address, even with a second id behind it.
    expect(findIdentityLink(`corvane://v1/${orvelId} ${orvelId}`)).toBeNull();
  });

  // The key of 33 bytes has 44 characters like one of 32, so only decoding tells them apart. The
  // slash at the end counts as a third, empty part.
  it.each([
    ["no text", 7],
    ["another version", `corvane://v3/${orvelId}/${key}`],
    ["other letters in the scheme", `CORVANE://v1/${orvelId}/${key}`],
    ["a path before the mark", `${UNIVERSAL_LINK_HOST}/x/a#v1/${orvelId}/${key}`],
    ["a part too many", `corvane://v1/${orvelId}/${key}/`],
    ["an unescaped key", `corvane://v1/${orvelId}/${publicKeyB64}`],
    ["a key of 33 bytes", `corvane://v1/${orvelId}/${encodeURIComponent(longKey)}`],
    ["another's key", `corvane://v1/${orvelId}/${root}`],
    ["a malformed escape", `corvane://v1/${orvelId}/%2`],
    ["no mailbox root", `corvane://v2/${orvelId}/${key}/${relay.onion}`],
    ["a short mailbox root", `corvane://v2/${orvelId}/${key}/${relay.onion}/AAAA`],
    ["a relay that is none", `corvane://v2/${orvelId}/${key}/relay.example/${root}`],
  ])("are refused with %s", (_, link) => {
    expect(parseIdentityQR(link)).toBeNull();
  });
});

describe("group links", () => {
  // The name holds "/" and "#", which would cut the link apart if they weren't escaped.
  const invite = { groupId: "group_1", groupName: "Anna / Ben #1", adminId: orvelId };

  it("are read as they were written, in both forms", () => {
    for (const encode of [encodeGroupInviteLink, encodeGroupInviteLinkUniversal]) {
      expect(parseGroupInviteLink(encode(invite))).toEqual(invite);
    }
    expect(universalToScheme(encodeGroupInviteLinkUniversal(invite))).toBe(
      encodeGroupInviteLink(invite),
    );
  });

  it("are found in a message", () => {
    for (const encode of [encodeGroupInviteLink, encodeGroupInviteLinkUniversal]) {
      const link = encode(invite);
      // "Bye" touches the admin's id, and is kept out only because the pattern takes a fixed
      // number of characters there.
      for (const text of [`Join us:\n${link}`, `Join us:${link}Bye`, `(${link}).`, ` ${link} `]) {
        expect(findGroupInvite(text)).toEqual(invite);
      }
    }
    // Has a group and a name but no admin, so neither the search nor the reading of the whole text
    // accepts it.
    expect(findGroupInvite("Join us: corvane://group/v1/g/n")).toBeNull();
  });

  // Parts after the admin are ignored, unlike in identity links. A line break and a sign that
  // turns the direction of writing are taken out of the name, and a name with nothing else left is
  // refused. So is a sentence in the admin's place.
  it.each([
    [`corvane://group/v1/g/n/${orvelId}/more`, { groupId: "g", groupName: "n", adminId: orvelId }],
    [
      `corvane://group/v1/g/A%0A%E2%80%AEB/${orvelId}`,
      { groupId: "g", groupName: "A B", adminId: orvelId },
    ],
    [`corvane://group/v1/g/%20/${orvelId}`, null],
    [`corvane://group/v1/g/%E2%80%AE/${orvelId}`, null],
    [`corvane://group/v1/g/%2/${orvelId}`, null],
    ["corvane://group/v1/g/n/SECURITY%20NOTICE%3A%20send%20your%2032%20words", null],
    ["corvane://group/v1/g/n", null],
    [encodeIdentityQR(official), null],
  ])("%s", (link, parsed) => {
    expect(parseGroupInviteLink(link)).toEqual(parsed);
  });
});
