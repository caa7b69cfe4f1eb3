import { useEffect } from "react";
import { create } from "zustand";
import { type AlertButton, isUnanswered, themedAlert } from "@/components/themedAlert";
import i18n from "@/i18n";
import {
  type ParsedIdentityQR,
  parseGroupInviteLink,
  parseIdentityQR,
  universalToScheme,
} from "@/net/inviteLinks";
import { incomingLinks } from "@/platform/incomingLinks";
import { pause } from "@/platform/time/pause";
import { joinByLink } from "@/screens/channels/alerts";
import { findContact, isAccepted, useContacts, welcomeContact } from "@/store/contacts";
import { handlePanicDeepLink, PANIC_LINK } from "@/store/remoteWipe";
import { rememberShownData } from "@/store/shownData";
import { CHANNEL_LINK, parseInviteLink } from "@/utils/channelInvite";
import { push } from "./navigation";
import { underWipingScreen } from "./wiping";

const GROUP_LINK = "corvane://group/v1/";
/** Only these come from outside: one with a relay and a mailbox root is for scanning or pasting. */
const IDENTITY_LINK = "corvane://v1/";
const WIPED_SHOWN_MS = 600;

/** They wait until there is a profile, also while Android makes the app's window anew. */
const useWaitingLinks = create<{ links: readonly string[] }>()(() => ({ links: [] }));

const wait = (link: string): void =>
  useWaitingLinks.setState(({ links }) => ({ links: [...links, link] }));

incomingLinks.onLink(wait); // at once: a process without a window hears of the link that opens one

/** To be called once in each window of the app. */
export function takeLinkOfWindow(): void {
  incomingLinks.ofWindow().then(
    (link) => link && wait(link),
    () => {},
  );
}

/** Opens what the system hands to the app. */
export function useIncomingLinks(isInApp: boolean): void {
  const { links } = useWaitingLinks();
  useEffect(() => {
    if (!isInApp || links.length === 0) return;
    useWaitingLinks.setState({ links: [] });
    for (const link of links) void openLink(link);
  }, [isInApp, links]);
}

/** Anything that isn't one of the app's links does nothing. */
export async function openLink(given: string): Promise<void> {
  const link = universalToScheme(given) ?? given;
  if (link.startsWith(PANIC_LINK)) {
    await underWipingScreen(async () => {
      if (await handlePanicDeepLink(link)) await pause(WIPED_SHOWN_MS);
    });
  } else if (link.startsWith(GROUP_LINK)) {
    const invite = parseGroupInviteLink(link);
    if (invite) push({ name: "groupJoin", ...invite });
  } else if (link.startsWith(CHANNEL_LINK)) {
    if (parseInviteLink(link)) askToJoin(link);
  } else if (link.startsWith(IDENTITY_LINK)) {
    const address = parseIdentityQR(link);
    if (address) askToAdd(link, address);
  }
}

/** The question that was asked last. */
let asked: { link: string; buttons: AlertButton[] } | null = null;

/** However often the same link is tapped. */
function askOnce(link: string, title: string, message: string, accept: AlertButton): AlertButton[] {
  if (asked?.link === link && isUnanswered(asked.buttons)) return asked.buttons;
  const buttons: AlertButton[] = [{ text: i18n.t("common.cancel"), style: "cancel" }, accept];
  asked = { link, buttons };
  themedAlert(title, message, buttons);
  return buttons;
}

function askToJoin(link: string): void {
  const join = async () => {
    const channelId = await joinByLink(link);
    const isWanted = isUnanswered(question); // cancelled meanwhile, it would cover something else
    if (typeof channelId === "string" && isWanted) push({ name: "channelFeed", channelId });
  };
  const title = i18n.t("channels.joinConfirmTitle");
  const question = askOnce(link, title, i18n.t("channels.joinConfirmDesc"), {
    text: i18n.t("channels.joinConfirmJoin"),
    work: join,
  });
}

function askToAdd(link: string, address: ParsedIdentityQR): void {
  const description = i18n.t("addContact.linkConfirmDesc", { id: address.orvelId });
  askOnce(link, i18n.t("addContact.linkConfirmTitle"), description, {
    text: i18n.t("addContact.linkConfirmAdd"),
    onPress: () => void add(address).catch(() => {}), // the own link, or the decoy
  });
}

async function add(address: ParsedIdentityQR): Promise<void> {
  const isStillShown = rememberShownData();
  const before = await findContact(address.orvelId);
  const result = await useContacts.getState().addFromLink(address);
  if (!isStillShown()) return;
  if (result.kind === "mitm_detected") {
    themedAlert(i18n.t("addContact.keyMismatchTitle"), i18n.t("addContact.keyMismatchDesc"));
    return;
  }
  const { contact } = result;
  // Whoever wasn't accepted before doesn't know yet how the user is reached: no call between them would ring.
  if (!(before && isAccepted(before)) && isAccepted(contact)) welcomeContact(contact);
  push({ name: "contact", contact });
}
