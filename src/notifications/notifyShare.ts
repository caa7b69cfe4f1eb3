import type { Contact } from "@/types/contact";
import type { Group } from "@/types/group";
import { isContactMutedNow, muteActive } from "./muteRules";
import type { NotifyKeyRecord } from "./notifyKeys";

/**
 * What a notification extension would read: a process of its own that shows notifications while the
 * app is closed. Android has none, so nothing is ever stored, and the calls here do nothing.
 */

export const NOTIFY_SHARE_SERVICE = "orvel-notify";
export const NOTIFY_SHARE_KEY = "state";

interface NotifyShareSource {
  mutedChats: readonly string[];
  mutedChatsUntil: Readonly<Record<string, number>>;
  contacts: readonly Contact[];
  groups: readonly Group[];
  lang: string;
  master: boolean;
  show: boolean;
  disguise: boolean;
  sound: boolean;
  keys: readonly NotifyKeyRecord[];
  now: number;
}

interface NotifyShareState
  extends Pick<NotifyShareSource, "lang" | "master" | "show" | "disguise" | "sound"> {
  v: 1;
  /** When each mute ends; 0 for an open-ended one. */
  muted: Record<string, number>;
  keys: string[];
  /** Name and signing key, by Orvel ID. */
  contacts: Record<string, [name: string, signingPublicKeyB64: string]>;
  groups: Record<string, string>;
}

export function buildNotifyShareState(source: NotifyShareSource): NotifyShareState {
  const { mutedChats, mutedChatsUntil, contacts, groups, keys, now } = source;
  const { lang, master, show, disguise, sound } = source;
  const chats = mutedChats.map((id): [string, number] => [id, mutedChatsUntil[id] ?? 0]);
  const people = contacts.filter((contact) => isContactMutedNow(contact, now));
  const namesAnybody = show && !disguise;
  return {
    v: 1,
    lang,
    master,
    show,
    disguise,
    sound,
    muted: Object.fromEntries([
      ...chats.filter(([, until]) => muteActive(until, now)),
      ...people.map(({ orvelId, mutedUntil }) => [orvelId, mutedUntil ?? 0]),
    ]),
    keys: namesAnybody ? keys.map(({ sk }) => sk) : [],
    contacts: Object.fromEntries(
      contacts.flatMap(({ orvelId, name, blocked, signingPublicKeyB64 }) =>
        namesAnybody && !blocked && signingPublicKeyB64
          ? [[orvelId, [name, signingPublicKeyB64]]]
          : [],
      ),
    ),
    groups: Object.fromEntries(namesAnybody ? groups.map(({ id, name }) => [id, name]) : []),
  };
}

export async function syncNotifyShare(): Promise<void> {}
export async function clearNotifyShare(): Promise<void> {}
export function scheduleNotifyShareSync(): void {}
export function armNotifyShareSync(): void {}
