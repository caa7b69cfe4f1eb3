/*
 * Draws what stands under a bubble: the reactions, and a row with the star, the time and the
 * delivery ticks. A send state takes the place of both time and ticks, so the row shows either how
 * the sending stands or when the message was made. The texts come from two tables of translation
 * keys, except that a waiting message may name the person who has to write first.
 */
import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, Text, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import type { IconName } from "@/components/icons";
import { useFirstWriter } from "@/components/useFirstWriter";
import type { ThemePalette } from "@/theme";
import type { DeliveryStatus, Message } from "@/types/message";
import type { SendState } from "./kind";

/**
 * Has an entry for each SendState that TimestampRow looks up. Queued and sending share an icon and
 * differ in their text.
 */
const STATES = {
  failed: { icon: "Rotate", key: "chat.sendFailed" },
  sending: { icon: "Timer", key: "chat.sendingNow" },
  queued: { icon: "Timer", key: "chat.queued" },
} as const;

/**
 * Partial, because a status without an entry simply draws no tick. Delivered and read share an
 * icon; TimestampRow tells them apart by colour, and the key does so for screen readers.
 */
const TICKS: Partial<Record<DeliveryStatus, { icon: IconName; key: string }>> = {
  sent: { icon: "Check", key: "chat.deliverySent" },
  delivered: { icon: "CheckCheck", key: "chat.deliveryDelivered" },
  read: { icon: "CheckCheck", key: "chat.deliveryRead" },
};

interface TimestampRowProps {
  t: ThemePalette;
  translate: (key: string) => string;
  chatId: string;
  /**
   * Null once there is nothing to tell about the sending; then the time is shown.
   */
  sendState: SendState | null;
  time: string;
  starred: boolean;
  /** Of own messages. */
  deliveryStatus?: DeliveryStatus;
  /** Opens what can be done with one that wasn't sent. */
  onFailed: () => void;
}

/** Under a message: its star, its time, and how far an own one has come. */
export function TimestampRow(props: TimestampRowProps) {
  const { t, translate, chatId, sendState, time, starred, deliveryStatus, onFailed } = props;
  // Stays null for a null sendState, which sends the row to its time branch below.
  const state = sendState && STATES[sendState];
  // A message that is queued, being sent or failed gets no tick, even if a deliveryStatus is
  // passed. Frame passes "sent" for own messages without a status, so this test keeps a queued one
  // from looking sent.
  const ticks = !state && deliveryStatus && TICKS[deliveryStatus];
  // Used just for the state line, so the warning colour that a null sendState yields is never
  // seen.
  const ink = sendState === "failed" ? t.danger : t.warn;
  return (
    <View style={styles.row}>
      {starred ? <Icon name="Star" size={11} color={t.accent} /> : null}
      {state ? (
        <StateLine onFailed={sendState === "failed" ? onFailed : undefined}>
          <Icon name={state.icon} size={11} color={ink} />
          <AppText t={t} kind="label" color={ink} style={styles.state}>
            {sendState === "failed" ? (
              translate(state.key)
            ) : (
              <Waiting chatId={chatId} textKey={state.key} />
            )}
          </AppText>
        </StateLine>
      ) : (
        // The bubble says it to screen readers.
        <AppText aria-hidden t={t} kind="caption" color={t.textDim} style={styles.time}>
          {time}
        </AppText>
      )}
      {ticks ? (
        <View role="img" aria-label={translate(ticks.key)}>
          <Icon
            name={ticks.icon}
            size={14}
            color={deliveryStatus === "read" ? t.accent : t.textDim}
          />
        </View>
      ) : null}
    </View>
  );
}

/** What a message waits for. */
function Waiting({ chatId, textKey }: { chatId: string; textKey: string }) {
  // A component of its own so that the hook for the first writer runs for waiting messages and not
  // for every row in the chat.
  const { t: translate } = useTranslation();
  const name = useFirstWriter(chatId);
  // A name replaces the general text for sending or queued: the message then waits for that person
  // and not for the network.
  return name === null ? translate(textKey) : translate("chat.writesFirst", { name });
}

/**
 * Pressable only with a handler, which TimestampRow gives for a failed message. The others get a
 * plain View of the same style, so they take no touches and aren't read out as buttons.
 */
const StateLine = ({ onFailed, children }: { onFailed?: () => void; children: ReactNode }) =>
  onFailed ? (
    <Pressable role="button" hitSlop={12} onPress={onFailed} style={styles.line}>
      {children}
    </Pressable>
  ) : (
    <View style={styles.line}>{children}</View>
  );

interface ReactionPillsProps {
  t: ThemePalette;
  /**
   * Maps an emoji to the ids of those who chose it.
   */
  reactions: Message["reactions"];
  me: boolean;
}

export function ReactionPills({ t, reactions, me }: ReactionPillsProps) {
  // An emoji whose last id was taken away may remain with an empty list, and is dropped here. With
  // two ids under one emoji and none under another, one pill is drawn, with the count 2; a single
  // id gets no number.
  const shown = Object.entries(reactions ?? {}).filter(([, ids]) => ids.length > 0);
  // Returning null rather than an empty View matters, as Frame's column puts a gap beside each
  // child, even one without height.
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
  line: { flexShrink: 1, flexDirection: "row", alignItems: "center", gap: 4 },
  state: { flexShrink: 1, fontSize: 10, lineHeight: 14, letterSpacing: 0.6 },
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
