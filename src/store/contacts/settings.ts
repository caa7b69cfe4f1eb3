import { effectiveContactName, pinContact } from "@/db/local";
import { hook } from "@/runtime/hook";
import { endCallWith } from "@/runtime/services";
import type { Contact } from "@/types/contact";
import { useMessages } from "../messages";
import { usePreferences } from "../preferences";
import { useScheduledMessages } from "../scheduledMessages";
import { ifStillShown, isDuress, storeThenShow } from "../shownData";
import { inContactsTurn } from "./list";
import { type ActionsCreator, REMOVED_AND_BLOCKED } from "./state";

/** What the user decides about a contact, and what the contact tells about itself. */
export interface SettingActions {
  acceptContact(orvelId: string): Promise<void>;
  markVerified(orvelId: string, verified: boolean): Promise<void>;
  setNickname(orvelId: string, nickname: string | null): Promise<void>;
  /** `mutedUntil`: epoch ms; without it until it is unmuted. */
  muteContact(orvelId: string, muted: boolean, mutedUntil?: number | null): Promise<void>;
  setBlocked(orvelId: string, blocked: boolean): Promise<void>;
  setZeroTrust(orvelId: string, zeroTrust: boolean): Promise<void>;
  archiveContact(orvelId: string, archived: boolean): Promise<void>;
  setChatHidden(orvelId: string, hidden: boolean): Promise<void>;
  pinContact(orvelId: string, pinned: boolean): Promise<void>;
  /**
   * With the chat, and what is to go there later. A blocked contact is kept, hidden, so that it stays
   * blocked; any other one that writes again becomes a request.
   */
  removeContact(orvelId: string, options?: { block?: boolean }): Promise<void>;
  /** A missing value leaves the field as it is; null clears the image or the status. */
  updateContactProfile(
    orvelId: string,
    profileName?: string | null,
    color?: string | null,
    avatarImage?: string | null,
    status?: string | null,
  ): Promise<void>;
  updateContactRelay(orvelId: string, relayOnion: string | null): Promise<void>;
  updateContactCaps(orvelId: string, caps: string[] | null): Promise<void>;
}

/** Tells it what only accepted contacts may know of us. */
export const welcomeContact = hook<(contact: Contact) => void>(() => {});

/** Keeps back what a contact sends until the work is done. */
export const holdBack = hook<(orvelId: string, work: () => Promise<void>) => Promise<void>>(
  (_, work) => work(),
);

/** Somebody who is added again counts as new, and is to be heard. */
async function forgetMentionsOnly(orvelId: string): Promise<void> {
  const { mentionsOnlyChats, set } = usePreferences.getState();
  if (!mentionsOnlyChats.includes(orvelId)) return;
  const others = mentionsOnlyChats.filter((id) => id !== orvelId);
  await set("mentionsOnlyChats", others);
}

export const settingActions: ActionsCreator<SettingActions> = (set, get) => {
  const change = async (
    orvelId: string,
    fields: Partial<Contact> | ((contact: Contact) => Partial<Contact>),
  ): Promise<void> => {
    await get().changeContact(orvelId, typeof fields === "function" ? fields : () => fields);
  };

  return {
    markVerified: (orvelId, verified) => change(orvelId, { verified }),
    setZeroTrust: (orvelId, zeroTrust) => change(orvelId, { zeroTrust }),
    archiveContact: (orvelId, archived) => change(orvelId, { archived }),
    setChatHidden: (orvelId, hidden) => change(orvelId, { hidden }),
    updateContactRelay: (orvelId, relayOnion) => change(orvelId, { relayOnion }),
    updateContactCaps: (orvelId, caps) => change(orvelId, { caps: caps?.length ? caps : null }),

    setBlocked: async (orvelId, blocked) => {
      let wasBlocked = false;
      const block = ifStillShown(() =>
        get().changeContact(orvelId, (contact) => {
          wasBlocked = contact.blocked === true;
          return { blocked };
        }),
      );
      const { failWaiting, markRead } = useMessages.getState();
      if (blocked) await failWaiting(orvelId);
      const contact = await block();
      if (blocked) void markRead(orvelId).catch(() => {});
      // Whoever was blocked has lost our photo.
      const isBack = contact && wasBlocked && !blocked && !contact.pending;
      if (isBack && !isDuress()) welcomeContact(contact);
    },

    acceptContact: async (orvelId) => {
      let isNew = false;
      const contact = await get().changeContact(orvelId, ({ pending }) => {
        isNew = pending === true;
        return { pending: false };
      });
      if (contact && isNew && !isDuress()) welcomeContact(contact);
    },

    muteContact: (orvelId, muted, mutedUntil = null) =>
      change(orvelId, { muted, mutedUntil: muted ? mutedUntil : null }),

    setNickname: (orvelId, given) =>
      change(orvelId, ({ name, profileName }) => {
        const nickname = given?.trim() || null;
        return { nickname, name: effectiveContactName(orvelId, profileName ?? name, nickname) };
      }),

    updateContactProfile: (orvelId, givenName, color, avatarImage, status) =>
      change(orvelId, (contact) => {
        const profileName = givenName?.trim() || contact.profileName || contact.name;
        return {
          profileName,
          name: effectiveContactName(orvelId, profileName, contact.nickname),
          color: color || contact.color,
          avatarImage: avatarImage === undefined ? contact.avatarImage : avatarImage,
          status: status === undefined ? contact.status : (status ?? undefined),
        };
      }),

    pinContact: (orvelId, pinned) =>
      inContactsTurn(orvelId, () =>
        storeThenShow(
          () => pinContact(orvelId, pinned),
          () =>
            set(({ contacts }) => ({
              contacts: contacts.map((c) => (c.orvelId === orvelId ? { ...c, pinned } : c)),
            })),
        ),
      ),

    removeContact: async (orvelId, { block = false } = {}) => {
      const removeRest = ifStillShown(async () => {
        const keeps = block || get().get(orvelId)?.blocked;
        const kept = keeps && (await get().changeContact(orvelId, () => REMOVED_AND_BLOCKED));
        if (kept) return;
        await get().forgetContact(orvelId);
        await forgetMentionsOnly(orvelId);
      });
      const clear = ifStillShown(() =>
        useMessages.getState().clearChat(orvelId, { keepsTimer: false }),
      );
      const remove = async () => {
        await clear();
        await removeRest();
      };
      await useScheduledMessages.getState().cancelAllTo(orvelId);
      await endCallWith(orvelId);
      // What comes meanwhile would end up in a chat with nobody.
      await (isDuress() ? remove() : holdBack(orvelId, remove));
    },
  };
};
