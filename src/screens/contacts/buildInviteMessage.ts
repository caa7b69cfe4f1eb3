import type { TFunction } from "i18next";
import { DOWNLOAD_URL } from "@/config";

/** Many phones open links in the browser until the user allows the app to. */
export const whereToPasteContact = (translate: TFunction): string =>
  translate("invite.ifNotOpened", { way: `+ → ${translate("addContact.idLabel")}.` });

/** Invites to the app, and with a link also to the user. */
export const buildInviteMessage = (translate: TFunction, link?: string): string =>
  link
    ? `${translate("invite.messageWithContact", { link, download: DOWNLOAD_URL })}\n${whereToPasteContact(translate)}`
    : translate("invite.messageAnonymous", { download: DOWNLOAD_URL });
