/*
 * Shows a running group call as a floating bar, with its time, its head count and buttons to mute
 * and hang up. With `hidesName` a neutral title takes the place of the group's name.
 */
import { useTranslation } from "react-i18next";
import { hangupGroupCall, toggleGroupCallMute } from "@/calls/group";
import { useGroupCall } from "@/store/groupCall";
import { useTheme } from "@/theme";
import { FloatingBar } from "./FloatingBar";
import { useCallTime } from "./useCallTime";

interface FloatingGroupCallBarProps {
  onExpand: () => void;
  /** Over a lock, for whoever holds the phone. */
  hidesName?: boolean;
}

export function FloatingGroupCallBar({ onExpand, hidesName = false }: FloatingGroupCallBarProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { groupName, participants, muted, startedAt } = useGroupCall();
  const time = useCallTime(startedAt);
  // Counts those who are connected, and everybody on the list while nobody is: of three people
  // with one connected it gives 1, with none connected 3.
  const count = participants.filter(({ connected }) => connected).length || participants.length;
  // An empty group name also falls back, to the general word for a group call.
  const title = hidesName
    ? translate("call.ongoingAudio")
    : groupName || translate("groupCall.groupCall");
  return (
    <FloatingBar
      title={title}
      info={`${time}  ·  ${translate("groupCall.participantCountShort", { count })}`}
      color={t.accent}
      label={translate("groupCall.tapToExpand")}
      endLabel={translate("call.hangup")}
      isMuted={muted}
      onExpand={onExpand}
      onMute={toggleGroupCallMute}
      onEnd={hangupGroupCall}
    />
  );
}
