/*
 * Shows one channel's details and what can be done with it: copy its ID, mute it, share its
 * invite, and delete or leave it. The screen looks the channel up in the store by its id, so once
 * the channel has left the list the same page turns into the not-found text. `Info` derives one
 * value from the loaded keys, the signing key, and hands it down: the editing sections appear only
 * with it, and `DangerSection` chooses by it between deleting and leaving. The work done there
 * runs through `orTell`, and the screen is left only once that work says that the channel has
 * gone.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { ActivityIndicator } from "react-native";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import { Page } from "@/components/Page";
import { Row } from "@/components/Row";
import { PageSections, Section } from "@/components/Section";
import { Toggle } from "@/components/Toggle";
import { alertAfterWait, themedAlert } from "@/components/themedAlert";
import { setChannelMuted } from "@/notifications/push";
import { copySensitiveText } from "@/platform/clipboard/copying";
import { type SubscribedChannel, useChannels } from "@/store/channels";
import { deleteChannelForAll, dropChannel, leaveChannel } from "@/store/channels/ownership";
import { usePreferences } from "@/store/preferences";
import { useTheme } from "@/theme";
import { messageOf } from "@/utils/messageOf";
import { channelReasonOf, orTell } from "./alerts";
import { EditSection } from "./info/EditSection";
import { InfoHeader } from "./info/InfoHeader";
import { JoinRequestsSection } from "./info/JoinRequestsSection";
import { MembersSection } from "./info/MembersSection";
import { useChannelKeys, useInviteLink } from "./info/useChannelKeys";
import { ShareChannelSheet } from "./ShareChannelSheet";
import { TYPE_KEYS } from "./TypeChoice";
import { useChannelSelfHydrate } from "./useChannelSelfHydrate";

interface ChannelInfoScreenProps {
  channelId: string;
  onBack: () => void;
}

export function ChannelInfoScreen({ channelId, onBack }: ChannelInfoScreenProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  // Undefined when no subscribed channel has this id. That also happens while the page is open,
  // right after leaving, so the render below has to cope with a channel that vanishes.
  const channel = useChannels((s) => s.subscribed.find((one) => one.channelId === channelId));
  // Stands before the branch on `channel`, since hooks must run in the same order on each render;
  // it is therefore called with undefined too.
  useChannelSelfHydrate(channel);
  return (
    <Page t={t} title={translate("channelInfo.title")} onBack={onBack}>
      {channel ? (
        <Info channel={channel} onGone={onBack} />
      ) : (
        <AppText t={t} color={t.textDim}>
          {translate("channelInfo.notFound")}
        </AppText>
      )}
    </Page>
  );
}

function Info({ channel, onGone }: { channel: SubscribedChannel; onGone: () => void }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { channelId, channelType, owned } = channel;
  // The selector gives a boolean, so muting some other channel doesn't redraw this page.
  const isMuted = usePreferences((s) => s.mutedChannels.includes(channelId));
  // As long as the keys are missing, the invite and danger sections stay out. Without that wait an
  // owner would first be offered leaving, because the signing key would still be null.
  const keys = useChannelKeys(channelId);
  const link = useInviteLink(channel, keys);
  // Needs both the `owned` flag and a loaded key. A member gets null, and so does an owner whose
  // key isn't there; `||` folds false and undefined into that one null, which the sections below
  // test.
  const signingKey = (owned && keys?.signingKey) || null;
  // Confirms only a copy that worked. A rejected copy ends quietly in the second handler, so the
  // unawaited call from the row leaves no unhandled rejection.
  const copyId = () =>
    copySensitiveText(channelId).then(
      () =>
        themedAlert(translate("channelInfo.idCopiedTitle"), translate("channelInfo.idCopiedDesc")),
      () => {},
    );
  return (
    <>
      <InfoHeader channel={channel} signingKey={signingKey} />
      <PageSections>
        <Section t={t} label={translate("channelInfo.detailsSection")}>
          <Row
            t={t}
            label={translate("channelInfo.typeLabel")}
            sub={translate(TYPE_KEYS[channelType])}
          />
          <Row
            t={t}
            noBorder
            label={translate("channelInfo.channelId")}
            sub={channelId}
            aria-label={translate("channelInfo.copyId")}
            onPress={() => void copyId()}
            trailing={<Icon name="Copy" size={18} color={t.textDim} />}
          />
        </Section>
        <Section t={t} label={translate("channelInfo.notificationsSection")}>
          <Toggle
            t={t}
            noBorder
            icon={<Icon name="Bell" color={isMuted ? t.textDim : t.accent} />}
            label={translate("channelInfo.notificationsToggle")}
            sub={translate("channelInfo.notificationsToggleSub")}
            value={!isMuted}
            onChange={(isOn) => void setChannelMuted(channelId, !isOn)}
          />
        </Section>
        {signingKey ? (
          <>
            <EditSection channel={channel} />
            <JoinRequestsSection channelId={channelId} isAlwaysShown={channelType === "approval"} />
            <MembersSection channelId={channelId} />
          </>
        ) : null}
        {keys ? (
          <>
            <InviteSection channel={channel} link={link} />
            <DangerSection channelId={channelId} signingKey={signingKey} onGone={onGone} />
          </>
        ) : null}
      </PageSections>
    </>
  );
}

function InviteSection({ channel, link }: { channel: SubscribedChannel; link: string | null }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const [isSharing, setSharing] = useState(false);
  // Comes after the hooks, so that their order stays the same when the link arrives on a later
  // render.
  if (!link) return null;
  return (
    <Section t={t} label={translate("channelInfo.inviteSection")}>
      <Row
        t={t}
        noBorder
        icon={<Icon name="Link" color={t.textDim} />}
        label={translate("channelInfo.shareInvite")}
        sub={translate(
          channel.channelType === "approval"
            ? "channels.typeApprovalDesc"
            : "channelInfo.shareInviteSub",
        )}
        onPress={() => setSharing(true)}
      />
      <ShareChannelSheet
        visible={isSharing}
        link={link}
        title={translate("channelInfo.shareInvite")}
        name={channel.name}
        onClose={() => setSharing(false)}
      />
    </Section>
  );
}

interface DangerSectionProps {
  channelId: string;
  /**
   * With a key the section deletes the channel for all, with null it leaves.
   */
  signingKey: Uint8Array | null;
  /**
   * Called after the work has given true, not after a failure or a false.
   */
  onGone: () => void;
}

function DangerSection({ channelId, signingKey, onGone }: DangerSectionProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  // The texts are chosen here and the action in `start`, both by `signingKey`. They have to change
  // together, or the dialog would announce something other than what is done.
  const words = signingKey ? "delete" : "leave";
  const [isGoing, setGoing] = useState(false);
  /** `work` gives whether the channel has gone. */
  const go = async (work: () => Promise<boolean>) => {
    // Takes the row's `onPress` away and shows the spinner, so a second tap can't start the work
    // again while it runs.
    setGoing(true);
    await orTell("common.error", async () => {
      if (await work()) onGone();
    });
    // Reached after a failure too, because `orTell` catches what the work throws. The row can then
    // be tapped again.
    setGoing(false);
  };
  // Whatever `dropChannel` resolves to, the channel counts as gone and `go` calls `onGone`; a
  // rejection is told by `orTell`.
  const drop = () => go(() => dropChannel(channelId).then(() => true));
  // Gives true once the channel is deleted. A `not_found` becomes a question and gives false, so
  // the screen stays; choosing to leave there starts `drop`, a second run of `go` with its own
  // spinner and its own `onGone`.
  const deleteForAll = async (secret: Uint8Array) => {
    const alert = alertAfterWait();
    try {
      await deleteChannelForAll(channelId, secret);
      return true;
    } catch (error) {
      // Any other failure is passed on to `orTell`, which puts it into words.
      if (messageOf(error) !== "not_found") throw error;
      // The owner has moved to another relay: nothing else would ever take it off the list.
      const text = `${channelReasonOf(error)}\n\n${translate("channelInfo.leaveOwnDesc")}`;
      // Isn't awaited: the false below is given as soon as the question has been raised, so the
      // spinner stops before the user answers.
      alert(translate("common.error"), text, [
        { text: translate("common.cancel"), style: "cancel" },
        {
          text: translate("channelInfo.leaveConfirm"),
          style: "destructive",
          onPress: () => void drop(),
        },
      ]);
      return false;
    }
  };
  // An owner whose key wasn't there yet doesn't leave.
  const start = () => go(() => (signingKey ? deleteForAll(signingKey) : leaveChannel(channelId)));
  // Does nothing by itself; `start` runs only from the destructive button.
  const ask = () =>
    themedAlert(translate(WORDS[words].title), translate(WORDS[words].text), [
      { text: translate("common.cancel"), style: "cancel" },
      { text: translate(WORDS[words].confirm), style: "destructive", onPress: () => void start() },
    ]);
  return (
    <Section t={t} label={translate("channelInfo.dangerZone")}>
      <Row
        t={t}
        danger
        noBorder
        icon={<Icon name={signingKey ? "Trash" : "LogOut"} color={t.danger} />}
        label={translate(WORDS[words].row)}
        trailing={isGoing ? <ActivityIndicator color={t.danger} /> : undefined}
        onPress={isGoing ? undefined : ask}
      />
    </Section>
  );
}

/**
 * Translation keys for the two cases. Standing below its users does no harm, since they read it
 * while rendering, when the module has been evaluated. `as const` keeps the keys as literal types.
 */
const WORDS = {
  delete: {
    row: "channelInfo.deleteChannel",
    title: "channelInfo.deleteChannelTitle",
    text: "channelInfo.deleteChannelDesc",
    confirm: "channelInfo.deleteConfirm",
  },
  leave: {
    row: "channelInfo.leaveChannel",
    title: "channelInfo.leaveTitle",
    text: "channelInfo.leaveDesc",
    confirm: "channelInfo.leaveConfirm",
  },
} as const;
