import { useEffect, useState } from "react";
import { themedAlert } from "@/components/themedAlert";
import i18n from "@/i18n";
import { incomingLinks } from "@/platform/incomingLinks";
import { joinByLink } from "@/screens/channels/alerts";
import { useContacts } from "@/store/contacts";
import { handlePanicDeepLink, PANIC_LINK } from "@/store/remoteWipe";
import { CHANNEL_LINK, parseInviteLink } from "@/utils/channelInvite";
import {
  type ParsedIdentityQR,
  parseGroupInviteLink,
  parseIdentityQR,
  universalToScheme,
} from "@/utils/inviteLinks";
import { pause } from "@/utils/pause";
import { openRoute } from "./screens";
import { underWipingScreen } from "./wiping";

const GROUP_LINK = "corvane://group/v1/";
/** Only these come from outside: one with a relay and a mailbox root is for scanning or pasting. */
const IDENTITY_LINK = "corvane://v1/";
const WIPED_SHOWN_MS = 600;

/** Opens what the system hands to the app. Links that come earlier wait until there is a profile. */
export function useIncomingLinks(isInApp: boolean): void {
  const [waiting, setWaiting] = useState<readonly string[]>([]);
  useEffect(() => {
    const take = (link: string) => setWaiting((links) => [...links, link]);
    incomingLinks.first().then(
      (link) => link && take(link),
      () => {},
    );
    return incomingLinks.onLink(take);
  }, []);
  useEffect(() => {
    if (!isInApp || waiting.length === 0) return;
    setWaiting([]);
    for (const link of waiting) void openLink(link);
  }, [isInApp, waiting]);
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
    if (invite) openRoute({ name: "groupJoin", ...invite });
  } else if (link.startsWith(CHANNEL_LINK)) {
    if (parseInviteLink(link)) askToJoin(link);
  } else if (link.startsWith(IDENTITY_LINK)) {
    const address = parseIdentityQR(link);
    if (address) askToAdd(address);
  }
}

function askToJoin(link: string): void {
  const join = async () => {
    const channelId = await joinByLink(link);
    if (typeof channelId === "string") openRoute({ name: "channelFeed", channelId });
  };
  themedAlert(i18n.t("channels.joinConfirmTitle"), i18n.t("channels.joinConfirmDesc"), [
    { text: i18n.t("common.cancel"), style: "cancel" },
    { text: i18n.t("channels.joinConfirmJoin"), onPress: () => void join() },
  ]);
}

function askToAdd(address: ParsedIdentityQR): void {
  const description = i18n.t("addContact.linkConfirmDesc", { id: address.orvelId });
  themedAlert(i18n.t("addContact.linkConfirmTitle"), description, [
    { text: i18n.t("common.cancel"), style: "cancel" },
    {
      text: i18n.t("addContact.linkConfirmAdd"),
      onPress: () => void add(address).catch(() => {}), // the own link, or the decoy
    },
  ]);
}

async function add({ orvelId, publicKeyB64 }: ParsedIdentityQR): Promise<void> {
  const result = await useContacts.getState().addFromQR(orvelId, publicKeyB64);
  if (result.kind === "mitm_detected") {
    themedAlert(i18n.t("addContact.keyMismatchTitle"), i18n.t("addContact.keyMismatchDesc"));
    return;
  }
  const { contact } = result;
  if (!openRoute({ name: "contact", contact })) openRoute({ name: "firstContact", contact });
}
