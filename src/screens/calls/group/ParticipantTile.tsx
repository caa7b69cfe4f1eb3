/*
 * Draws one participant of a group call as a tile with avatar, name and state. Being connected
 * shows twice, in the colour of the border and in the dot, while the microphone icon appears just
 * for somebody muted.
 */
import { StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Avatar } from "@/components/Avatar";
import { Icon } from "@/components/Icon";
import type { GroupCallParticipant } from "@/store/groupCall";
import type { ThemePalette } from "@/theme";
import { useMember } from "./member";

interface ParticipantTileProps {
  t: ThemePalette;
  participant: GroupCallParticipant;
}

export function ParticipantTile({ t, participant }: ParticipantTileProps) {
  const { orvelId, connected, muted } = participant;
  // Somebody who isn't a contact has no colour and gets the accent; an id such as "abcdef123456"
  // is then shown as "abcdef12".
  const { name, color = t.accent } = useMember(orvelId);
  return (
    <View
      style={[
        styles.tile,
        {
          borderRadius: t.radius,
          borderColor: connected ? t.accent : t.border,
          backgroundColor: t.surface,
        },
      ]}
    >
      <Avatar t={t} size={56} name={name.trim() || "?"} color={color} />
      <AppText t={t} kind="strong" numberOfLines={1} style={styles.name}>
        {name}
      </AppText>
      <View style={styles.state}>
        <View style={[styles.dot, { backgroundColor: connected ? "#2ecc71" : t.textFaint }]} />
        {muted ? <Icon name="MicOff" size={14} color={t.textDim} /> : null}
      </View>
    </View>
  );
}

/**
 * Two tiles of 48% fit side by side. The fixed height of the state row keeps a tile from growing
 * when the 14 point icon appears.
 */
const styles = StyleSheet.create({
  tile: {
    width: "48%",
    alignItems: "center",
    gap: 6,
    padding: 12,
    borderWidth: 1,
  },
  name: { maxWidth: "100%", textAlign: "center" },
  state: { flexDirection: "row", alignItems: "center", gap: 6, height: 16 },
  dot: { width: 8, height: 8, borderRadius: 4 },
});
