/*
 * Shows a running one-to-one call as a floating bar that leads back to it. What the bar says comes
 * from the call store and the contact of the peer, and the mute and end buttons act on the call
 * directly. While `hidesName` is set, neither name, ID nor contact colour reaches the bar.
 */
import { useTranslation } from "react-i18next";
import { endCall, toggleMute } from "@/calls/oneToOne";
import { SoundFX } from "@/sound/soundFX";
import { useCall } from "@/store/call";
import { useContacts } from "@/store/contacts";
import { useTheme } from "@/theme";
import { FloatingBar } from "./FloatingBar";
import { useCallTime } from "./useCallTime";

interface FloatingCallBarProps {
  onExpand: () => void;
  /** Over a lock, for whoever holds the phone. */
  hidesName?: boolean;
}

export function FloatingCallBar({ onExpand, hidesName = false }: FloatingCallBarProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { peer, muted, startedAt, media } = useCall();
  const contact = useContacts((s) => (peer ? s.get(peer) : undefined));
  const time = useCallTime(startedAt);
  return (
    <FloatingBar
      title={hidesName ? translate("call.ongoingAudio") : (contact?.name ?? peer ?? "—")}
      info={`${time}  ·  ${translate(`call.${media}`).toUpperCase()}`}
      color={(!hidesName && contact?.color) || t.accent}
      label={translate("call.tapToReturn")}
      endLabel={translate("call.end")}
      isMuted={muted}
      onExpand={onExpand}
      onMute={toggleMute}
      onEnd={() => {
        // Ending from the bar plays the sound itself, since `useCallSounds` runs only where it is
        // mounted.
        void SoundFX.callEnded();
        endCall("hangup");
      }}
    />
  );
}
