import { ONION_URL, SERVER_URL } from "@/config";
import { getActiveDbSlot, guardProfile, itemOfSlot } from "@/db/local";
import { isNumber, isRecord, parseRecord } from "@/utils/json";
import { ss } from "@/utils/secureStore";
import {
  canonicalRelay,
  OFFICIAL_RELAY,
  type RelayRef,
  relayBaseUrl,
  relayRefFromOnion,
  sameRelay,
} from "./relay";

/** Each profile slot has one home relay. Null stands for the official one. */
interface HomeRelaySetting {
  relay: RelayRef | null;
  /** Epoch ms; 0 when unknown. */
  since: number;
  /** The relay left last, still drained until then (epoch ms). */
  previous: { relay: RelayRef | null; until: number } | null;
}

/** The part of a contact that says where it lives. */
interface OnRelay {
  relayOnion?: string | null;
}

const OFFICIAL_HOME: HomeRelaySetting = { relay: null, since: 0, previous: null };

/** Of the active slot. */
let current = OFFICIAL_HOME;

const itemOf = (slot: string): string => itemOfSlot("homeRelay", slot);

const positiveNumber = (value: unknown): number => (isNumber(value) && value > 0 ? value : 0);

export function parseHomeRelaySetting(text: string | null | undefined): HomeRelaySetting {
  const stored = parseRecord(text);
  if (!stored) return OFFICIAL_HOME;
  const relay = canonicalRelay(relayRefFromOnion(stored.onion));
  return {
    relay,
    since: positiveNumber(stored.since),
    previous: parsePrevious(stored.previous, relay),
  };
}

function parsePrevious(stored: unknown, home: RelayRef | null): HomeRelaySetting["previous"] {
  if (!isRecord(stored)) return null;
  const relay = canonicalRelay(relayRefFromOnion(stored.onion));
  const until = positiveNumber(stored.until);
  const isNamed = relay !== null || stored.onion === null;
  return isNamed && until > 0 && !sameRelay(relay, home) ? { relay, until } : null;
}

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
  const { relay, since, previous } = next;
  const slot = getActiveDbSlot();
  guardProfile()();
  await ss.set(
    itemOf(slot),
    JSON.stringify({
      onion: relay?.onion ?? null,
      since,
      previous: previous && { onion: previous.relay?.onion ?? null, until: previous.until },
    }),
  );
  if (slot === getActiveDbSlot()) current = next;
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

export const officialRelayBaseUrl = (): string => ONION_URL || SERVER_URL;

const baseUrlOf = (relay: RelayRef | null): string =>
  relay ? relayBaseUrl(relay.onion) : officialRelayBaseUrl();

/** Where every request to the own relay goes. */
export const homeRelayBaseUrl = (): string => baseUrlOf(current.relay);

/** For a slot that need not be the active one. */
export const homeRelayBaseUrlForSlot = async (slot: string): Promise<string> =>
  baseUrlOf((await readSetting(slot)).relay);

/**
 * Where a slot's identity has accounts: at its home, and at the relay that it is moving away from.
 * Fails when that can't be told, also for a setting that makes no sense.
 */
export async function relaysWithAccount(
  slot: string,
): Promise<{ home: string; previous: string | null }> {
  const text = await ss.get(itemOf(slot));
  const { onion = null } = text === null ? {} : (parseRecord(text) ?? { onion: text });
  if (onion !== null && !relayRefFromOnion(onion)) throw new Error("home relay unknown");
  const { relay, previous } = parseHomeRelaySetting(text);
  return { home: baseUrlOf(relay), previous: previous && baseUrlOf(previous.relay) };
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
