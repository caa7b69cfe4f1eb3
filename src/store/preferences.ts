import { create } from "zustand";
import { changeDecoy, decoyChange, isDecoyLast } from "@/db/decoyData";
import { followDuressMode } from "@/runtime/profileGuard";
import { type Locale, SUPPORTED_LOCALES } from "@/types/locale";
import { inTurn } from "@/utils/inTurn";
import { isRecord, isText, parseRecord } from "@/utils/json";
import { locks } from "@/utils/locks";
import { ss } from "@/utils/secureStore";
import { defaultsOf, PREFERENCE_KEYS, PREFERENCE_ROWS } from "./preferenceRows";

/**
 * The user's settings on this device, the same for all profiles, and which of the first questions were asked
 * (`notifPreviewAsked`, `isNamePending`).
 */
export interface Preferences {
  readReceipts: boolean;
  typingIndicator: boolean;
  blockScreenshots: boolean;
  /** A group that adds this user waits for approval. */
  requireGroupApproval: boolean;
  hideCallIp: boolean;
  callWakeService: boolean;
  notifMaster: boolean;
  notifPreview: boolean;
  notifPreviewAsked: boolean;
  notifSound: boolean;
  notifBadge: boolean;
  notifSummary: boolean;
  /** Always notify. */
  notifKeywords: string[];
  mutedChats: string[];
  /** End of a chat's mute, epoch ms; 0 or missing: until it is unmuted. */
  mutedChatsUntil: Record<string, number>;
  mentionsOnlyChats: string[];
  mutedChannels: string[];
  /** Groups that are closed on this device. */
  leftGroupIds: string[];
  appLockEnabled: boolean;
  biometricsEnabled: boolean;
  /** 0: on every return. */
  lockTimeoutMin: number;
  hideRecents: boolean;
  /** Who receives the own photo. */
  photoVis: "none" | "contacts" | "all";
  language: Locale;
  themeDark: boolean;
  /** The first run has made an identity, and hasn't asked for its name yet. */
  isNamePending: boolean;
  themeAutoMode: boolean;
}

interface PreferencesState extends Preferences {
  /** The stored record has been read, or there is none. */
  hydrated: boolean;
  /** A decoy PIN has unlocked the app: what is chosen there is the decoy's alone. */
  duressActive: boolean;
  /** Counts how often the decoy, or the user's own profile, was opened: each has a look of its own. */
  openings: number;
  hydrate(): Promise<void>;
  set<K extends keyof Preferences>(key: K, value: Preferences[K]): Promise<void>;
  /** In one step: what would give away real chats never shows behind the duress PIN. */
  setDuress(duressActive: boolean): Promise<void>;
  reset(): Promise<void>;
  /** What the record lacks stays as it is. */
  restoreFrom(record: Record<string, unknown>): Promise<void>;
}

const ITEM = "orvel.preferences.v1";
const LOCK = locks.item(ITEM);
const RETRY_MIN_MS = 1_000;
const RETRY_MAX_MS = 30_000;

const DEFAULTS = defaultsOf() as Preferences;

/** What would give away real chats and channels shows its default. */
const maskForDuress = (record: Preferences): Preferences => ({
  ...record,
  ...defaultsOf("default"),
});

/** All lists are of texts. */
const kindOf = (value: unknown): string =>
  Array.isArray(value) ? (value.every(isText) ? "list" : "unknown") : typeof value;

/** Of the texts that have no other meaning. */
const CHOICES: Record<string, readonly unknown[]> = {
  photoVis: ["none", "contacts", "all"] satisfies Preferences["photoVis"][],
  language: SUPPORTED_LOCALES,
};

const isUsable = (key: string, value: unknown): boolean =>
  value !== null &&
  kindOf(value) === kindOf(DEFAULTS[key as keyof Preferences]) &&
  (CHOICES[key]?.includes(value) ?? true);

/** Without the values that no reader could use. */
const usableValues = (record: Record<string, unknown>): Partial<Preferences> =>
  Object.fromEntries(
    Object.entries(record).filter(([key, value]) =>
      key in DEFAULTS ? isUsable(key, value) : !(key in usePreferences.getInitialState()),
    ),
  );

const overDefaults = (record: Record<string, unknown> | null): Preferences => ({
  ...DEFAULTS,
  ...(record && usableValues(record)),
});

/** The record as it is stored; null until it has been read. Duress mode never changes it. */
let saved: Preferences | null = null;
/** Changes that aren't stored yet. */
let unsaved: Partial<Preferences> = {};
/** Those that are on their way into the store. */
let saving: Partial<Preferences> = {};
/** Changes made in duress mode. They are kept among the decoy's, and hold there alone. */
let ofDecoy: Partial<Preferences> = {};
const DECOY_NAME = "preferences";
/** After a restart: the lock is the decoy's as well, if that was opened last. */
let ofLock: Partial<Preferences> = {};
let nextRead: ReturnType<typeof setTimeout> | undefined;
let readRetryMs = RETRY_MIN_MS;
let nextSave: ReturnType<typeof setTimeout> | undefined;
let saveRetryMs = RETRY_MIN_MS;

function currentValues(): Preferences {
  const record = { ...(saved ?? DEFAULTS), ...saving, ...unsaved };
  const { duressActive } = usePreferences.getState();
  return duressActive ? { ...maskForDuress(record), ...ofDecoy } : { ...record, ...ofLock };
}

async function readOfDecoy(): Promise<Partial<Preferences>> {
  const kept = await decoyChange(DECOY_NAME).catch(() => null);
  return isRecord(kept) ? usableValues(kept) : {};
}

async function readOfLock(): Promise<Partial<Preferences>> {
  if (!(await isDecoyLast().catch(() => false))) return {};
  const chosen = await readOfDecoy();
  const seen = PREFERENCE_KEYS.filter(
    (key) => key in chosen && PREFERENCE_ROWS[key].inDecoy === "shared_with_lock",
  );
  return Object.fromEntries(seen.map((key) => [key, chosen[key]]));
}

/** Undefined unless the lock is the decoy's, and a language was chosen there. */
export const lockLanguage = async (): Promise<string | undefined> => (await readOfLock()).language;

/** Changes wait until the record has been read, else they would replace it by the defaults. */
async function saveChanges(): Promise<void> {
  clearTimeout(nextSave);
  if (!saved || Object.keys(unsaved).length === 0) return;
  saving = unsaved;
  unsaved = {};
  const record = { ...saved, ...saving };
  try {
    await ss.set(ITEM, JSON.stringify(record));
    saved = record;
    saveRetryMs = RETRY_MIN_MS;
  } catch {
    unsaved = { ...saving, ...unsaved };
    nextSave = setTimeout(() => void inTurn(LOCK, saveChanges), saveRetryMs);
    saveRetryMs = longer(saveRetryMs);
  }
  saving = {};
}

const longer = (retryMs: number): number => Math.min(retryMs * 2, RETRY_MAX_MS);

function readAgainLater(): void {
  nextRead = setTimeout(() => void usePreferences.getState().hydrate(), readRetryMs);
  readRetryMs = longer(readRetryMs);
}

async function readRecord(): Promise<void> {
  clearTimeout(nextRead);
  nextRead = undefined;
  try {
    const [record, seen] = await Promise.all([ss.get(ITEM), readOfLock()]);
    saved = overDefaults(parseRecord(record));
    ofLock = seen;
  } catch {
    if (!saved) return readAgainLater(); // an unreadable record is not an empty one
  }
  readRetryMs = RETRY_MIN_MS;
  usePreferences.setState({ ...currentValues(), hydrated: true });
  await saveChanges();
}

/** Changes that can't be stored yet hold until the app ends. */
export const isPreferenceStored = (key: keyof Preferences): boolean =>
  saved !== null && !(key in unsaved);

export const usePreferences = create<PreferencesState>()((set, get) => ({
  ...DEFAULTS,
  hydrated: false,
  duressActive: false,
  openings: 0,

  hydrate: () => inTurn(LOCK, readRecord),

  set: async (key, value) => {
    set({ [key]: value });
    if (get().duressActive) {
      ofDecoy = { ...ofDecoy, [key]: value };
      await changeDecoy(DECOY_NAME, ofDecoy);
      return;
    }
    unsaved = { ...unsaved, [key]: value };
    await inTurn(LOCK, () => (saved || nextRead ? saveChanges() : readRecord()));
  },

  setDuress: async (duressActive) => {
    const chosen = duressActive ? await readOfDecoy() : {};
    set({ duressActive });
    ofDecoy = chosen;
    ofLock = {};
    set({ ...currentValues(), openings: get().openings + 1 });
  },

  reset: () => {
    unsaved = {};
    ofLock = {};
    set({ ...DEFAULTS, duressActive: false });
    return inTurn(LOCK, async () => {
      unsaved = {}; // a save that failed meanwhile has put its changes back
      saved = DEFAULTS;
      set(currentValues());
      await ss.delete(ITEM);
    });
  },

  restoreFrom: (record) => {
    const restored = usableValues(record);
    unsaved = { ...unsaved, ...restored };
    set(restored);
    return inTurn(LOCK, () => (saved || nextRead ? saveChanges() : readRecord()));
  },
}));

// Before any other subscriber hears of it.
usePreferences.subscribe(({ duressActive }, before) => {
  followDuressMode(duressActive);
  if (duressActive !== before.duressActive) ofDecoy = {};
});
