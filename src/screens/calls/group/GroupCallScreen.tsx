/*
 * Shows a group's voice call: its state or running time, the people in it and the buttons for
 * sound and hanging up. The group call store feeds everything, and the buttons change the call
 * rather than the screen. Hanging up therefore does not close the page by itself: it closes when
 * the store's status becomes "idle".
 */
import { useEffect } from "react";
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { hangupGroupCall, toggleGroupCallMute } from "@/calls/group";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import { ScrollView } from "@/components/lists";
import { callAudio } from "@/platform/callAudio";
import { type GroupCallStatus, useGroupCall } from "@/store/groupCall";
import { useTheme } from "@/theme";
import { CallButton } from "../CallButton";
import { useCallTime } from "../useCallTime";
import { useSpeaker } from "../useSpeaker";
import { ParticipantTile } from "./ParticipantTile";

/**
 * Statuses without an entry have no fixed text: "in-call" shows the running time instead, and what
 * remains shows an empty line. As entries are optional, a new status compiles without one and
 * needs a look here.
 */
const STATUS_TEXTS: { readonly [Status in GroupCallStatus]?: string } = {
  "ringing-out": "groupCall.calling",
  connecting: "groupCall.connecting",
  ended: "groupCall.ended",
};

/** The group's voice call, with everybody who is in it. */
export function GroupCallScreen({ onClose }: { onClose: () => void }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  // `participants` decides the middle of the page: a note that others are awaited while the list
  // is empty, otherwise a tile for each. Tiles are keyed by `orvelId`, so an ID may stand in the
  // list only once.
  const { status, groupName, participants, startedAt } = useGroupCall();
  const time = useCallTime(startedAt);
  const text = STATUS_TEXTS[status];
  // Closing belongs in an effect, since `onClose` changes the owner, which must not happen during
  // drawing. While the status is "ended" the page stays and says so. If it is opened with no call,
  // it closes right after the first drawing. An `onClose` that is new at each drawing runs the
  // effect again, which does nothing unless the status is "idle".
  useEffect(() => {
    if (status === "idle") onClose();
  }, [status, onClose]);

  return (
    <View style={[styles.page, { backgroundColor: t.bg }]}>
      <View style={styles.header}>
        <View style={styles.badge}>
          <Icon name="Lock" size={12} color={t.accent} />
          <AppText t={t} kind="label" color={t.accent}>
            {translate("groupCall.e2ee")}
          </AppText>
        </View>
        <AppText t={t} kind="title" aria-live="polite" numberOfLines={1} style={styles.centred}>
          {groupName || translate("groupCall.groupCall")}
        </AppText>
        <AppText t={t} kind="mono" color={t.textDim}>
          {text ? translate(text) : status === "in-call" ? time : ""}
        </AppText>
      </View>
      {participants.length === 0 ? (
        <View style={styles.waiting}>
          <Icon name="Users" size={44} color={t.textFaint} />
          <AppText t={t} color={t.textDim} style={styles.centred}>
            {translate("groupCall.waitingForParticipants")}
          </AppText>
        </View>
      ) : (
        <ScrollView style={styles.people} contentContainerStyle={styles.grid}>
          {participants.map((participant) => (
            <ParticipantTile key={participant.orvelId} t={t} participant={participant} />
          ))}
        </ScrollView>
      )}
      <Controls />
    </View>
  );
}

/**
 * Takes no props and reads the store itself.
 */
function Controls() {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const isMuted = useGroupCall((s) => s.muted);
  const speaker = useSpeaker();
  // The loudspeaker button is there only if the device has an earpiece to switch away from. Its
  // label stays the same in both states, so colour, selection and the spoken description tell
  // whether it is on.
  return (
    <View style={styles.controls}>
      <CallButton
        t={t}
        icon={isMuted ? "MicOff" : "Mic"}
        label={translate(isMuted ? "call.unmute" : "call.mute")}
        description={translate(isMuted ? "groupCall.unmuteA11y" : "groupCall.muteA11y")}
        color={isMuted ? t.danger : undefined}
        onPress={toggleGroupCallMute}
      />
      {callAudio.hasEarpiece ? (
        <CallButton
          t={t}
          icon="Speaker"
          label={translate("call.speaker")}
          description={translate(
            speaker.isOn ? "groupCall.speakerA11yOn" : "groupCall.speakerA11yOff",
          )}
          isSelected={speaker.isOn}
          color={speaker.isOn ? t.accent : undefined}
          onPress={speaker.toggle}
        />
      ) : null}
      <CallButton
        t={t}
        icon="Phone"
        isHangup
        size={64}
        color={t.danger}
        label={translate("call.hangup")}
        description={translate("groupCall.hangupA11y")}
        onPress={hangupGroupCall}
      />
    </View>
  );
}

/**
 * The list takes the height that header and buttons leave, which keeps the buttons at the foot
 * however many people join. In `grid` the tiles wrap and are pushed to both edges, so the gap
 * between columns follows from the width of the tiles, and only the gap between rows is fixed.
 */
const styles = StyleSheet.create({
  page: { flex: 1, gap: 20, paddingTop: 24, paddingBottom: 24 },
  header: { alignItems: "center", gap: 8, paddingHorizontal: 24 },
  badge: { flexDirection: "row", alignItems: "center", gap: 6 },
  centred: { textAlign: "center" },
  waiting: { flex: 1, alignItems: "center", justifyContent: "center", gap: 14, padding: 24 },
  people: { flex: 1 },
  grid: {
    flexDirection: "row",
    flexWrap: "wrap",
    justifyContent: "space-between",
    rowGap: 12,
    paddingHorizontal: 16,
  },
  controls: { flexDirection: "row", justifyContent: "center", gap: 6, paddingHorizontal: 16 },
});
