/*
 * Builds links from one invite with a capability and one without, then checks that parsing
 * restores them, that they are found inside longer text, and which altered links are still
 * accepted. The altered ones are cut from the same built link.
 */
import { expect, test } from "vitest";
import {
  buildInviteLink,
  type ChannelInvite,
  inviteLinkIn,
  parseInviteLink,
} from "./channelInvite";

const invite: ChannelInvite = {
  channelId: "+/vMzMzMzMzMzMzMzMzMzA==",
  channelEd25519Pub: Uint8Array.from({ length: 32 }, (_, i) => i * 8),
  capability: new Uint8Array(32).fill(0xff),
  approvalGated: false,
};
const withoutCapability = { ...invite, capability: null, approvalGated: true };
const link = buildInviteLink(invite);
const [path, capability = ""] = link.split("?k=");

test("a link gives back what it was made of", () => {
  // 32 bytes of 0xff are 256 one bits: 51 full groups of five, each "Z", and a single bit left.
  // Padded with four zeros it is 10000, or 16, written "G".
  expect(link).toMatch(/^corvane:\/\/channel\/[0-9A-Z]{26}\/[0-9A-Z]{52}\?k=Z{51}G$/);
  expect(parseInviteLink(link)).toEqual(invite);
  expect(parseInviteLink(buildInviteLink(withoutCapability))).toEqual(withoutCapability);
  expect(() => buildInviteLink({ ...invite, capability: new Uint8Array(31) })).toThrow(
    "buildInviteLink: capability must be 32 bytes",
  );
});

test("a link is found in a message, whatever stands around it", () => {
  for (const sent of [link, buildInviteLink(withoutCapability)]) {
    // In the second text letters touch the link on both sides, so its end can't be told by a
    // space.
    for (const text of [`Join "News" on Corvane\n${sent}`, `Corvane${sent}Bye`, `(${sent}).`]) {
      expect(inviteLinkIn(text)).toBe(sent);
    }
  }
  expect(inviteLinkIn(` ${path}?x&k=${capability} `)).toBe(`${path}?x&k=${capability}`);
});

// Lower case passes after the scheme, but not a changed scheme. One surplus "0" after the
// channel's id is tolerated, two aren't. An empty or shortened `k` spoils the whole link instead
// of counting as absent.
test.each([
  [`corvane://channel/${link.slice(18).toLowerCase().replace("?k=", "?x&k=")}`, invite],
  [`${path}?p=1&k=${capability}?p=0`, { ...invite, approvalGated: true }],
  [`${path}?p=true`, { ...invite, capability: null }],
  [path?.replace(/\/(\w{52})$/, "0/$1"), { ...invite, capability: null }],
  [path?.replace(/\/(\w{52})$/, "00/$1"), null],
  [link.slice(0, -1), null],
  [`${path}?k=`, null],
  [`${path}/`, null],
  [link.replace("corvane", "CORVANE"), null],
  [path?.replace("0", "O"), null],
  [undefined, null],
])("%s", (text, parsed) => {
  expect(parseInviteLink(text)).toEqual(parsed);
});
