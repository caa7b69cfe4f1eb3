import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import { Pressable, type StyleProp, StyleSheet, View, type ViewStyle } from "react-native";
import { longPress, unlessTouched } from "@/components/longPress";
import { HoldContext } from "@/components/MessageButton";
import type { ThemePalette } from "@/theme";
import type { Message } from "@/types/message";
import { timeOfDay } from "./dayLabel";
import type { SendState } from "./kind";
import { ReactionPills, TimestampRow } from "./Status";
import { useSpokenMessage } from "./spokenMessage";

/** What every form of a message needs to be drawn. */
export interface BubbleContext {
  t: ThemePalette;
  /** Of what stands beside the bubble: wallpapers are dark in every palette. */
  ground: ThemePalette;
  m: Message;
  me: boolean;
  sendState: SendState | null;
  onLongPress: () => void;
}

export const inkOf = ({ t, me }: Pick<BubbleContext, "t" | "me">): string =>
  me ? t.bubbleOutText : t.bubbleInText;

/** The bubble's colour, and its corners: the small one is on the side of its author. */
export const shapeOf = ({ t, me }: Pick<BubbleContext, "t" | "me">): ViewStyle => ({
  backgroundColor: me ? t.bubbleOut : t.bubbleIn,
  borderRadius: t.radius,
  ...(me ? { borderTopRightRadius: t.radiusS } : { borderTopLeftRadius: t.radiusS }),
});

interface FrameProps {
  context: BubbleContext;
  children: ReactNode;
  onPress?: () => void;
  label?: string;
  /** For what draws its own background. */
  isBare?: boolean;
  isDimmed?: boolean;
  hasReactions?: boolean;
  /** As for a `Pressable`. */
  pressRetentionOffset?: number;
  style?: StyleProp<ViewStyle>;
}

/** One message at its side of the list, with its reactions and its status under it. */
export function Frame(props: FrameProps) {
  const { context, children, onPress, label, isBare = false, style } = props;
  const { t, ground, m, me, sendState, onLongPress } = context;
  const { t: translate } = useTranslation();
  const spoken = useSpokenMessage(m, translate, label);
  const isDimmed = (props.isDimmed ?? true) && sendState !== null;
  return (
    <View testID="message" style={[styles.column, me && styles.own]}>
      <Pressable
        role={onPress ? "button" : undefined}
        aria-label={spoken}
        onPress={onPress ?? unlessTouched(onLongPress)}
        {...longPress(translate("chat.messageOptions"), onLongPress)}
        pressRetentionOffset={props.pressRetentionOffset}
        style={({ pressed }) => [
          styles.bubble,
          !isBare && shapeOf(context),
          isDimmed && styles.dimmed,
          onPress && pressed && styles.pressed,
          style,
        ]}
      >
        <HoldContext value={onLongPress}>{children}</HoldContext>
      </Pressable>
      {props.hasReactions === false ? null : (
        <ReactionPills t={t} reactions={m.reactions} me={me} />
      )}
      <TimestampRow
        t={ground}
        translate={translate}
        chatId={m.chatId}
        sendState={sendState}
        time={timeOfDay(m.createdAt)}
        starred={m.starred ?? false}
        deliveryStatus={me ? (m.deliveryStatus ?? "sent") : undefined}
        onFailed={onLongPress}
      />
    </View>
  );
}

const styles = StyleSheet.create({
  column: { alignItems: "flex-start", gap: 3 },
  own: { alignItems: "flex-end" },
  bubble: { maxWidth: "80%", overflow: "hidden" },
  dimmed: { opacity: 0.55 },
  pressed: { opacity: 0.85 },
});
