/*
 * Covers how onion hosts, contact addresses and URLs are read, and how each profile's home relay
 * is stored, restored and kept apart from that of other profiles. The tables for reading pair
 * accepted texts with near misses. The home relay lives both in memory and in the store; resetting
 * clears the memory, and hydrating fills it again from the active profile's stored setting. Tests
 * that switch the profile go back to "self" at their end, as later ones rely on it.
 */
import { afterEach, expect, it } from "vitest";
import { assertSecure, OFFICIAL_ONION } from "@/config";
import { setActiveDbSlot } from "@/db/local";
import { setFault } from "@/platform/faults";
import {
  getHomeRelaySetting,
  homeRelayBaseUrl,
  homeRelayBaseUrlForSlot,
  hydrateHomeRelay,
  isCustomHome,
  isForeign,
  parseHomeRelaySetting,
  resetHomeRelay,
  resolveRelay,
  returnHome,
  setHomeRelay,
} from "./homeRelay";
import {
  formatContactAddress,
  isSecureUrl,
  normalizeOnion,
  parseContactAddress,
  shortOnion,
} from "./relay";
import { isOnionUrl, mustUseTor } from "./relayFetch";

/**
 * 26 + 6 + 24 = 56 characters of base32, the length of a v3 onion name.
 */
const NAME = "abcdefghijklmnopqrstuvwxyz234567abcdefghijklmnopqrstuvwx";
const ONION = `${NAME}.onion`;
const OTHER = `${"b".repeat(56)}.onion`;

afterEach(resetHomeRelay);

// Case, scheme, port, path and outer spaces don't matter. Refused are names of 55 and 57
// characters, one with a 1, which base32 lacks, an overlong text, and a host that merely contains
// the onion.
it.each([
  [ONION, ONION],
  [` HTTP://${ONION.toUpperCase()}:8090/path?x `, ONION],
  [`${NAME.slice(1)}.onion`, null],
  [`a${ONION}`, null],
  [`${NAME.slice(1)}1.onion`, null],
  [`${ONION}/${"x".repeat(512)}`, null],
  [`${ONION}.example`, null],
  ["", null],
  [7, null],
])("reads the onion host in %s", (text, onion) => {
  expect(normalizeOnion(text)).toBe(onion);
});

// A missing relay reads as null, but an @ with nothing usable behind it spoils the whole address,
// so that a contact isn't looked for on the wrong relay.
it.each([
  ["04h-masw-9nf6", { orvelId: "04H-MASW-9NF6", relay: null }],
  [`04H-MASW-9NF6@http://${ONION}/`, { orvelId: "04H-MASW-9NF6", relay: { onion: ONION } }],
  ["04H-MASW-9NF6@relay.example", null],
  ["04H-MASW-9NF6@", null],
  ["04I-MASW-9NF6", null],
  ["04H-MASW-9NF", null],
  [`04H-MASW-9NF6@${ONION}/${"x".repeat(200)}`, null],
])("reads the address %s", (text, address) => {
  expect(parseContactAddress(text)).toEqual(address);
  // What is written out must read back as the same address, with a relay and without.
  if (address) {
    const written = formatContactAddress(address.orvelId, address.relay);
    expect(parseContactAddress(written)).toEqual(address);
  }
});

it("shortens long names only", () => {
  expect(shortOnion(ONION)).toBe("abcdef…stuvwx.onion");
  // 14 characters would become 13, six from either end and the ellipsis, so the name stays whole.
  expect(shortOnion("fourteen-chars.onion")).toBe("fourteen-chars.onion");
});

// What counts is the real host and scheme: .onion in the path, or before an @ as a user name,
// doesn't make plain http secure.
it.each([
  ["HTTPS://host.example/", true],
  [`http://${ONION}:80/x`, true],
  ["http://host.example/.onion", false],
  ["http://x.onion@host.example/", false],
  ["javascript://x.onion/%0aalert(1)", false],
  ["http://host.example", false],
  [null, false],
])("takes %s for secure: %s", (url, isSecure) => {
  expect(isSecureUrl(url)).toBe(isSecure);
});

it.each([
  ["http://127.0.0.1:4010/x", false],
  ["HTTPS://localhost", false],
  ["http://localhost.example/", true],
  ["http://localhost:80@host.example/", true],
  ["http://host.example/", true],
  [`http://${ONION}:8090/`, true],
])("goes to %s through Tor: %s", (url, isThroughTor) => {
  expect(mustUseTor(url)).toBe(isThroughTor);
  expect(isOnionUrl(url)).toBe(url.includes(ONION));
});

it("refuses a relay that would be reached in the clear", () => {
  expect(() => assertSecure("SERVER_URL", "http://relay.example")).toThrow(
    "[config] insecure SERVER_URL in a production build: http://relay.example",
  );
});

it("keeps each profile's home relay", async () => {
  const previous = { relay: null, until: 99 };
  await setHomeRelay({ relay: { onion: ONION }, since: 5, previous });
  // Empties the memory, so that the next line has to read what was stored.
  resetHomeRelay();
  expect(await hydrateHomeRelay()).toEqual({ relay: { onion: ONION }, since: 5, previous });
  expect(homeRelayBaseUrl()).toBe(`http://${ONION}`);
  expect(await homeRelayBaseUrlForSlot("work")).toBe(`http://${OFFICIAL_ONION}`);
  // A contact without a relay counts as one of the official relay, which is foreign while the home
  // is ONION.
  expect(isForeign({})).toBe(true);
  expect(isForeign({ relayOnion: ONION })).toBe(false);

  // The official relay's own onion is kept as null, as the last check of this test shows.
  await setHomeRelay({ relay: { onion: OFFICIAL_ONION }, since: 6, previous: null });
  expect(isForeign({ relayOnion: OFFICIAL_ONION })).toBe(false);
  expect(resolveRelay({ relayOnion: "nonsense" })).toEqual({ onion: OFFICIAL_ONION });

  // When storing fails, the setting in memory has to stay the one with since 6, or it would differ
  // from what a restart finds. The fault is lifted again for the tests that follow.
  setFault("secureStore.setItem", "fail");
  await expect(setHomeRelay({ relay: { onion: ONION }, since: 7, previous })).rejects.toThrow();
  setFault("secureStore.setItem", null);
  expect(getHomeRelaySetting()).toEqual({ relay: null, since: 6, previous: null });
});

// Each row lists calls of returnHome, then the home expected and the relay left behind. For the
// home, null is the official relay; for the one left, null is the official relay and undefined
// means there is none. An onion of undefined says nothing about a home, and the higher number
// wins: null at 2 stands against ONION at 1 in either order. In the last row a second call with
// true drops the home found before.
it.each<[string, Parameters<typeof returnHome>[], string | null, string | null | undefined]>([
  [
    "the newest backup tells",
    [
      [null, 2, true],
      [ONION, 1, false],
    ],
    null,
    undefined,
  ],
  [
    "in any order",
    [
      [ONION, 1, true],
      [null, 2, false],
    ],
    null,
    ONION,
  ],
  [
    "words tell nothing",
    [
      [undefined, 0, true],
      [ONION, 1, false],
    ],
    ONION,
    null,
  ],
  [
    "nor does an old backup",
    [
      [ONION, 1, true],
      [undefined, 2, false],
    ],
    ONION,
    undefined,
  ],
  [
    "another identity's tells nothing",
    [
      [ONION, 1, true],
      [undefined, 0, true],
    ],
    null,
    undefined,
  ],
])("finds the home of an identity that comes back: %s", async (_, restores, home, left) => {
  // One after the other, since each call builds on the setting that the one before left.
  for (const restored of restores) await returnHome(...restored);
  const { relay, previous } = getHomeRelaySetting();
  expect(relay?.onion ?? null).toBe(home);
  expect(previous ? (previous.relay?.onion ?? null) : undefined).toBe(left);
});

it("doesn't take a profile's home relay for that of the next one", async () => {
  await setHomeRelay({ relay: { onion: ONION }, since: 5, previous: null });
  resetHomeRelay();
  const reading = hydrateHomeRelay();
  // The switch comes while the read is still under way; its result belongs to the profile that was
  // left and must not land in the new one's memory.
  setActiveDbSlot("next");
  await expect(reading).rejects.toThrow("has changed");
  expect(getHomeRelaySetting().relay).toBeNull();
  setActiveDbSlot("self");
});

it("keeps a home relay that is stored late out of the next profile", async () => {
  const storing = setHomeRelay({ relay: { onion: ONION }, since: 8, previous: null });
  setActiveDbSlot("next");
  // The write still ends up with the profile that was active at the call: "next" sees no custom
  // home, and "self" finds since 8 when hydrated.
  await storing;
  expect(isCustomHome()).toBe(false);
  setActiveDbSlot("self");
  expect(await hydrateHomeRelay()).toMatchObject({ since: 8 });
});

// Damaged parts fall back one by one and don't spoil the rest. An earlier relay is dropped when it
// equals the home or has no end time: in the fifth row both are the official one.
it.each([
  ["no JSON", {}],
  [{ onion: OFFICIAL_ONION, since: -5 }, {}],
  [{ onion: ONION, previous: { onion: ONION, until: 9 } }, { relay: { onion: ONION } }],
  [{ onion: ONION, previous: { onion: null } }, { relay: { onion: ONION } }],
  [{ previous: { onion: OFFICIAL_ONION, until: 9 } }, {}],
  [{ previous: { onion: OTHER, until: 9 } }, { previous: { relay: { onion: OTHER }, until: 9 } }],
])("reads the stored setting %j", (stored, setting) => {
  const text = typeof stored === "string" ? stored : JSON.stringify(stored);
  const official = { relay: null, since: 0, previous: null };
  expect(parseHomeRelaySetting(text)).toEqual({ ...official, ...setting });
});
