import type { TFunction } from "i18next";
import { DOWNLOAD_URL } from "@/config";

/** Invites to the app, and with a link also to the user. */
export const buildInviteMessage = (translate: TFunction, link?: string): string =>
  link
    ? translate("invite.messageWithContact", { link, download: DOWNLOAD_URL })
    : translate("invite.messageAnonymous", { download: DOWNLOAD_URL });
