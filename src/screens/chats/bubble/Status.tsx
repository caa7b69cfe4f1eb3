import { useTranslation } from "react-i18next";
import { StyleSheet, Text, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import type { ThemePalette } from "@/theme";
import type { DeliveryStatus, Message } from "@/types/message";
import type { SendState } from "./kind";

const STATES = {
  failed: { icon: "Rotate", key: "chat.sendFailed" },
  sending: { icon: "Timer", key: "chat.sendingNow" },
  queued: { icon: "Timer", key: "chat.queued" },
} as const;

interface TimestampRowProps {
  t: ThemePalette;
  sendState: SendState | null;
  time: string;
  starred: boolean;
  /** Of own messages. */
  deliveryStatus?: DeliveryStatus;
}

/** Under a message: its star, its time, and how far an own one has come. */
export function TimestampRow(props: TimestampRowProps) {
  const { t, sendState, time, starred, deliveryStatus } = props;
  const { t: translate } = useTranslation();
  const state = sendState && STATES[sendState];
  const ink = sendState === "failed" ? t.danger : t.warn;
  return (
    <View style={styles.row}>
      {starred ? <Icon name="Star" size={11} color={t.accent} /> : null}
      {state ? (
        <>
          <Icon name={state.icon} size={11} color={ink} />
          <AppText t={t} kind="label" color={ink} style={styles.state}>
            {translate(state.key)}
          </AppText>
        </>
      ) : (
        <AppText t={t} kind="caption" color={t.textDim} style={styles.time}>
          {time}
        </AppText>
      )}
      {!state && deliveryStatus ? <Ticks t={t} status={deliveryStatus} /> : null}
    </View>
  );
}

function Ticks({ t, status }: { t: ThemePalette; status: DeliveryStatus }) {
  const isThere = status === "delivered" || status === "read";
  return (
    <View role="img" aria-label={status}>
      <Icon
        name={isThere ? "CheckCheck" : "Check"}
        size={14}
        color={status === "read" ? t.accent : t.textDim}
      />
    </View>
  );
}

interface ReactionPillsProps {
  t: ThemePalette;
  reactions: Message["reactions"];
  me: boolean;
}

export function ReactionPills({ t, reactions, me }: ReactionPillsProps) {
  const shown = Object.entries(reactions ?? {}).filter(([, ids]) => ids.length > 0);
  if (shown.length === 0) return null;
  return (
    <View style={[styles.reactions, me && styles.own]}>
      {shown.map(([emoji, ids]) => (
        <View
          key={emoji}
          style={[styles.pill, { backgroundColor: t.surface2, borderColor: t.border }]}
        >
          <Text style={styles.emoji}>{emoji}</Text>
          {ids.length > 1 ? (
            <AppText t={t} kind="mono" style={styles.count}>
              {ids.length}
            </AppText>
          ) : null}
        </View>
      ))}
    </View>
  );
}

const styles = StyleSheet.create({
  row: { flexDirection: "row", alignItems: "center", gap: 4, paddingHorizontal: 4, minHeight: 18 },
  state: { fontSize: 10, lineHeight: 14, letterSpacing: 0.6 },
  time: { fontSize: 11, lineHeight: 14 },
  reactions: { flexDirection: "row", flexWrap: "wrap", gap: 4 },
  own: { justifyContent: "flex-end" },
  pill: {
    flexDirection: "row",
    alignItems: "center",
    gap: 4,
    paddingHorizontal: 8,
    paddingVertical: 3,
    borderWidth: 1,
    borderRadius: 12,
  },
  emoji: { fontSize: 14 },
  count: { fontSize: 11, lineHeight: 14 },
});
