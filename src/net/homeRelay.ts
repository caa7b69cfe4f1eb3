import { ONION_URL, SERVER_URL } from "@/config";
import { guardProfile, isDuressMode } from "@/runtime/profileGuard";
import { DAY_MS } from "@/utils/durations";
import { inTurn } from "@/utils/inTurn";
import { isNumber, isRecord, parseRecord } from "@/utils/json";
import { locks } from "@/utils/locks";
import { ss } from "@/utils/secureStore";
import { getActiveDbSlot, itemOfSlot } from "@/utils/slots";
import {
  canonicalRelay,
  isOfficialRelay,
  OFFICIAL_RELAY,
  type RelayRef,
  relayBaseUrl,
  relayRefFromOnion,
  sameRelay,
} from "./relay";

/** A relay that the user has left, and where the account still is. */
export interface LeftRelay {
  relay: RelayRef | null;
  /** Epoch ms. Mail is fetched there until then, and the account deleted afterwards. */
  until: number;
  /** Number of the day up to which its mailboxes have been emptied. */
  emptiedDay?: number;
}

/** Each profile slot has one home relay. Null stands for the official one. */
export interface HomeRelaySetting {
  relay: RelayRef | null;
  /** Epoch ms; 0 when unknown. */
  since: number;
  /** The one left last. */
  previous: LeftRelay | null;
  /** Left before that, while there may still be mail. */
  older?: readonly LeftRelay[];
}

/** For display. */
export interface HomeRelaySummary {
  official: boolean;
  onion: string | null;
  /** Epoch ms; 0 when unknown. */
  since: number;
  previous: { onion: string | null; until: number } | null;
}

/** The part of a contact that says where it lives. */
interface OnRelay {
  relayOnion?: string | null;
}

/** How long mail is still fetched from the relay that was left. */
const MIGRATION_GRACE_MS = 7 * DAY_MS;

const OFFICIAL_HOME: HomeRelaySetting = { relay: null, since: 0, previous: null };

/** The one left last comes first. */
export const leftRelays = ({ previous, older = [] }: HomeRelaySetting): LeftRelay[] =>
  [previous, ...older].filter((left) => left !== null);

/** Of the active slot. */
let current = OFFICIAL_HOME;

const itemOf = (slot: string): string => itemOfSlot("homeRelay", slot);

const positiveNumber = (value: unknown): number => (isNumber(value) && value > 0 ? value : 0);

export function parseHomeRelaySetting(text: string | null | undefined): HomeRelaySetting {
  const stored = parseRecord(text);
  if (!stored) return OFFICIAL_HOME;
  const relay = canonicalRelay(relayRefFromOnion(stored.onion));
  const older = (Array.isArray(stored.older) ? stored.older : [])
    .map((left) => parseLeft(left, relay))
    .filter((left) => left !== null);
  return {
    relay,
    since: positiveNumber(stored.since),
    previous: parseLeft(stored.previous, relay),
    ...(older.length > 0 && { older }),
  };
}

function parseLeft(stored: unknown, home: RelayRef | null): LeftRelay | null {
  if (!isRecord(stored)) return null;
  const relay = canonicalRelay(relayRefFromOnion(stored.onion));
  const until = positiveNumber(stored.until);
  const emptiedDay = positiveNumber(stored.emptiedDay);
  const isNamed = relay !== null || stored.onion === null;
  if (!isNamed || until === 0 || sameRelay(relay, home)) return null;
  return { relay, until, ...(emptiedDay > 0 && { emptiedDay }) };
}

const storedLeft = ({ relay, ...rest }: LeftRelay) => ({ onion: relay?.onion ?? null, ...rest });

/** Fails when the store can't be read: the user may have chosen another relay than the official one. */
const readSetting = async (slot: string): Promise<HomeRelaySetting> =>
  parseHomeRelaySetting(await ss.get(itemOf(slot)));

export async function hydrateHomeRelay(): Promise<HomeRelaySetting> {
  const checkProfile = guardProfile();
  const setting = await readSetting(getActiveDbSlot());
  checkProfile();
  current = setting;
  return current;
}

/** Fails, and changes nothing, when the setting can't be stored. */
export async function setHomeRelay(setting: HomeRelaySetting): Promise<void> {
  const next = { ...setting, relay: canonicalRelay(setting.relay) };
  const { relay, since, previous, older } = next;
  const slot = getActiveDbSlot();
  guardProfile()();
  await ss.set(
    itemOf(slot),
    JSON.stringify({
      onion: relay?.onion ?? null,
      since,
      previous: previous && storedLeft(previous),
      older: older?.map(storedLeft),
    }),
  );
  if (slot === getActiveDbSlot()) current = next;
}

/** One change after the other: each begins with what the one before has left. */
export const changeHomeRelay = (
  change: (setting: HomeRelaySetting) => HomeRelaySetting,
): Promise<void> => inTurn(locks.homeRelay(getActiveDbSlot()), () => setHomeRelay(change(current)));

/**
 * The setting after a move: mail is still fetched from the relay that was left. Nothing changes where
 * another move there was faster: it would count as a second one, and end the time of the relay before.
 */
export function movedTo(
  relay: RelayRef | null,
  since: number,
  setting: HomeRelaySetting,
  emptiedDay?: number,
): HomeRelaySetting {
  const { relay: left, previous, older = [] } = setting;
  if (sameRelay(relay, left)) return setting;
  const now = Date.now();
  return {
    relay,
    since,
    previous: { relay: left, until: now + MIGRATION_GRACE_MS, emptiedDay },
    // What is left there is fetched once more, and the account deleted, after the next login.
    older: [...(previous ? [{ ...previous, until: now }] : []), ...older].filter(
      (one) => !sameRelay(one.relay, relay),
    ),
  };
}

/**
 * For an identity that was brought back: it lives where its latest backup says, unless the user has moved
 * since. `onion`: of its own relay; null for the official one, undefined when nothing tells. `isNew`: the
 * profile had another identity, whose relay was another, or none. `beforeMoving`: until it has ended, nothing
 * has changed.
 */
export async function returnHome(
  onion: string | null | undefined,
  backupAt: number,
  isNew: boolean,
  beforeMoving: () => Promise<void> = async () => {},
): Promise<void> {
  const relay = canonicalRelay(relayRefFromOnion(onion));
  const since = onion === undefined ? 0 : backupAt;
  const present = await hydrateHomeRelay();
  if (isNew) await setHomeRelay({ relay, since, previous: null });
  else if (since > present.since && !sameRelay(relay, present.relay)) {
    await beforeMoving();
    await setHomeRelay(movedTo(relay, since, present));
  }
}

/** Leaves what is stored as it is. */
export function resetHomeRelay(): void {
  current = OFFICIAL_HOME;
}

export async function forgetHomeRelay(slot: string): Promise<void> {
  await ss.delete(itemOf(slot)).catch(() => {});
}

export const getHomeRelay = (): RelayRef | null => current.relay;
export const getHomeRelaySetting = (): HomeRelaySetting => current;
export const isCustomHome = (): boolean => current.relay !== null;

/** Behind the duress PIN it is the official relay: who runs one at home is found by it. */
export function describeHome(): HomeRelaySummary {
  const { relay, since, previous } = isDuressMode() ? OFFICIAL_HOME : current;
  return {
    official: isOfficialRelay(relay),
    onion: relay?.onion ?? null,
    since,
    previous: previous && { onion: previous.relay?.onion ?? null, until: previous.until },
  };
}

export const officialRelayBaseUrl = (): string => ONION_URL || SERVER_URL;

export const baseUrlOf = (relay: RelayRef | null): string =>
  relay ? relayBaseUrl(relay.onion) : officialRelayBaseUrl();

/** Where every request to the own relay goes. */
export const homeRelayBaseUrl = (): string => baseUrlOf(current.relay);

/**
 * Where screens look up what is anybody's: channels, GIFs, previews. The decoy asks the official relay,
 * since the channels of one's own tell whose it is.
 */
export const publicRelayBaseUrl = (): string =>
  isDuressMode() ? officialRelayBaseUrl() : homeRelayBaseUrl();

/** For a slot that need not be the active one. */
export const homeRelayBaseUrlForSlot = async (slot: string): Promise<string> =>
  baseUrlOf((await readSetting(slot)).relay);

/**
 * Where a slot's identity has accounts: at its home, and at the relays that it is moving away from.
 * Fails when that can't be told, also for a setting that makes no sense.
 */
export async function relaysWithAccount(slot: string): Promise<{ home: string; left: string[] }> {
  const text = await ss.get(itemOf(slot));
  const { onion = null } = text === null ? {} : (parseRecord(text) ?? { onion: text });
  if (onion !== null && !relayRefFromOnion(onion)) throw new Error("home relay unknown");
  const setting = parseHomeRelaySetting(text);
  const left = leftRelays(setting).map((one) => baseUrlOf(one.relay));
  return { home: baseUrlOf(setting.relay), left };
}

/** Null when the own relay has no onion address. */
export const homeRelayOnionUrl = (): string | null =>
  current.relay ? relayBaseUrl(current.relay.onion) : ONION_URL || null;

export const relayFor = (contact: OnRelay): RelayRef | null =>
  canonicalRelay(relayRefFromOnion(contact.relayOnion));

/** The relay to contact, the official one included. */
export const resolveRelay = (contact: OnRelay): RelayRef | null =>
  relayFor(contact) ?? OFFICIAL_RELAY;

/** Whether the contact lives on another relay than we do. */
export const isForeign = (contact: OnRelay): boolean =>
  !sameRelay(relayFor(contact), current.relay);

/** The host of the contact's relay where that isn't ours, else an empty text. */
export const foreignHostOf = (contact: OnRelay): string =>
  isForeign(contact) ? (resolveRelay(contact)?.onion ?? "") : "";
