/*
 * Shows whether a group is muted and switches it. Tapping a muted group unmutes it at once, while
 * an unmuted one first asks for how long; either way the result is written to the preferences,
 * which the row listens to.
 */
import { useTranslation } from "react-i18next";
import { Icon } from "@/components/Icon";
import { Row } from "@/components/Row";
import { themedAlert } from "@/components/themedAlert";
import { isChatMutedNow, withChatMute } from "@/notifications/muteRules";
import { usePreferences } from "@/store/preferences";
import { useTheme } from "@/theme";
import { HOUR_MS } from "@/utils/durations";

/**
 * Null stands for a mute without an end.
 */
const DURATIONS = [
  ["contactDetail.mute1h", HOUR_MS],
  ["contactDetail.mute8h", 8 * HOUR_MS],
  ["contactDetail.muteAlways", null],
] as const;

/**
 * Reads the preferences at the moment of the tap rather than those of the last render, so other
 * chats' mutes set meanwhile are kept. The list and the end times are worked out together and must
 * both be written.
 */
function setMute(groupId: string, isMuted: boolean, until = 0): void {
  const { mutedChats, mutedChatsUntil, set } = usePreferences.getState();
  const next = withChatMute({ mutedChats, mutedChatsUntil }, groupId, isMuted, until);
  void set("mutedChats", next.mutedChats);
  void set("mutedChatsUntil", next.mutedChatsUntil);
}

export function MuteRow({ groupId }: { groupId: string }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const mutedChats = usePreferences((s) => s.mutedChats);
  const mutedChatsUntil = usePreferences((s) => s.mutedChatsUntil);
  // Judged by the clock at drawing time, since a timed mute can run out without any change to the
  // preferences.
  const isMuted = isChatMutedNow({ mutedChats, mutedChatsUntil }, groupId, Date.now());
  const choose = () =>
    themedAlert(translate("contactDetail.muteTitle"), translate("contactDetail.muteTimeQuestion"), [
      ...DURATIONS.map(([key, ms]) => ({
        text: translate(key),
        // The end is counted from the tap on the choice, not from the opening of the question: 8
        // hours chosen at 10:00 end at 18:00. Null becomes 0.
        onPress: () => setMute(groupId, true, ms ? Date.now() + ms : 0),
      })),
      { text: translate("common.cancel"), style: "cancel" as const },
    ]);
  return (
    <Row
      t={t}
      noBorder
      icon={<Icon name={isMuted ? "BellOff" : "Bell"} color={t.textDim} />}
      label={translate(isMuted ? "contactDetail.unmute" : "contactDetail.mute")}
      sub={translate(isMuted ? "groupAdmin.mutedSub" : "groupAdmin.notMutedSub")}
      onPress={isMuted ? () => setMute(groupId, false) : choose}
    />
  );
}
