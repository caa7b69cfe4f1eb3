/*
 * Draws one row of the chat list, with two actions behind it that a swipe uncovers. The finger
 * moves the shared value `x` on the UI thread without drawing React anew; only when an animation
 * has run to its end does `isOpen` follow on the React side. That state decides whether the
 * actions exist and whether a tap opens the chat or closes the row. `Words` follows the typing
 * state by itself, so it changes even while the memoized row is left alone.
 */
import { memo, useMemo, useState } from "react";
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, View } from "react-native";
import { Gesture } from "react-native-gesture-handler";
import Animated, {
  useAnimatedStyle,
  useSharedValue,
  withSpring,
  withTiming,
} from "react-native-reanimated";
import { scheduleOnRN } from "react-native-worklets";
import { AppText } from "@/components/AppText";
import { ContactAvatar } from "@/components/ContactAvatar";
import { Icon } from "@/components/Icon";
import type { IconName } from "@/components/icons";
import { longPress } from "@/components/longPress";
import { SwipeDetector } from "@/components/SwipeDetector";
import { UnreadBadge } from "@/components/UnreadBadge";
import { VerifiedTick } from "@/components/VerifiedTick";
import { ORVEL_ID_RE } from "@/net/relay";
import { muteActive } from "@/notifications/muteRules";
import { useTyping } from "@/store/typing";
import { FONTS, type ThemePalette } from "@/theme";
import type { Contact } from "@/types/contact";
import type { MessagePreview } from "@/types/message";
import { timeOfDay } from "../bubble/dayLabel";
import { previewLine } from "./previewLine";

interface ContactRowProps {
  t: ThemePalette;
  contact: Contact;
  preview: MessagePreview | undefined;
  unread: number;
  /**
   * Callbacks aren't compared in `isSameRow`: a row may go on calling those of an earlier drawing,
   * so they must not depend on anything that changes while the contact stays the same.
   */
  onPress: () => void;
  onLongPress: () => void;
  onArchive: () => void;
  onPin: () => void;
}

/**
 * The width of both actions, 2 × 72. Change it together with `styles.action`, or with the number
 * of actions.
 */
const OPEN_X = -144;
/**
 * Where the finger has to get to for the row to stay open: at -81 it opens, at -80 it closes
 * again.
 */
const OPENS_FROM_X = -80;
const OPENING = { duration: 150 };
const CLOSING = { mass: 1, damping: 24, stiffness: 260 };

/** One conversation. A swipe to the left uncovers what can be done with it. */
export const ContactRow = memo(Conversation, isSameRow);

/** The callbacks are made anew with each drawing of the list, and do the same for the same contact. */
function isSameRow(a: ContactRowProps, b: ContactRowProps): boolean {
  // Compares by identity, so a changed contact or preview has to be a new object to be drawn. A
  // new prop that shows in the row belongs in here too.
  return a.t === b.t && a.contact === b.contact && a.preview === b.preview && a.unread === b.unread;
}

function Conversation(props: ContactRowProps) {
  const { t, contact, onPress, onLongPress, onArchive, onPin } = props;
  const { t: translate } = useTranslation();
  const { x, gesture, isOpen, close } = useSwipe();
  const place = useAnimatedStyle(() => ({ transform: [{ translateX: x.value }] }), [x]);
  // Wraps an action so that the row begins to close first; the action doesn't wait for the spring.
  const act = (action: () => void) => () => {
    close();
    action();
  };
  return (
    <View style={styles.swipe}>
      {isOpen ? (
        <View style={styles.actions}>
          <SwipeAction
            color={t.accent}
            ink={t.accentInk}
            t={t}
            icon="Pin"
            label={translate(contact.pinned ? "home.unpin" : "home.pin")}
            spoken={translate(contact.pinned ? "home.unpinA11y" : "home.pinA11y")}
            onPress={act(onPin)}
          />
          <SwipeAction
            color={t.danger}
            ink="#ffffff"
            t={t}
            icon="Archive"
            label={translate("home.archiveAction")}
            spoken={translate("home.archiveA11y")}
            onPress={act(onArchive)}
          />
        </View>
      ) : null}
      <SwipeDetector gesture={gesture}>
        <Animated.View style={[{ backgroundColor: t.bg }, place]}>
          <Pressable
            role="button"
            onPress={isOpen ? close : onPress}
            {...longPress(translate("home.chatOptions"), onLongPress)}
            android_ripple={{ color: t.surface2 }}
            style={({ pressed }) => [styles.row, pressed && { backgroundColor: t.surface }]}
          >
            <ContactAvatar t={t} size={50} contact={contact} />
            <Words {...props} />
          </Pressable>
        </Animated.View>
      </SwipeDetector>
    </View>
  );
}

function useSwipe() {
  const x = useSharedValue(0);
  const [isOpen, setOpen] = useState(false);
  // The gesture and `close` are kept between drawings and made anew only when `isOpen` changes.
  return useMemo(() => {
    // Called from the gesture on the UI thread as well as from taps on the React side, hence the
    // worklet.
    const close = () => {
      "worklet";
      x.value = withSpring(0, CLOSING, (isDone) => {
        // An animation that another one interrupts ends with `isDone` false and leaves the state
        // as it was. `setOpen` belongs to React, so it has to be scheduled over there from the UI
        // thread.
        if (isDone) scheduleOnRN(setOpen, false);
      });
    };
    // Sideways movement takes over after 8 points; 20 points up or down first make it fail, which
    // leaves the movement to the scrolling list.
    const gesture = Gesture.Pan()
      .activeOffsetX([-8, 8])
      .failOffsetY([-20, 20])
      .onUpdate(({ translationX }) => {
        "worklet";
        // Follows the finger to the left only, and no further than the actions are wide: -100
        // gives -100, -200 gives -144.
        if (translationX < 0) x.value = Math.max(OPEN_X, translationX);
      })
      .onEnd(({ translationX }) => {
        "worklet";
        // A swipe to the right ends here too, with a positive distance, and so closes an open row.
        if (translationX >= OPENS_FROM_X) return close();
        x.value = withTiming(OPEN_X, OPENING, (isDone) => {
          // The actions are mounted only now, when the row has come to stand at `OPEN_X`.
          if (isDone) scheduleOnRN(setOpen, true);
        });
      });
    return { x, gesture, isOpen, close };
  }, [x, isOpen]);
}

interface SwipeActionProps {
  t: ThemePalette;
  color: string;
  ink: string;
  icon: IconName;
  label: string;
  /**
   * Read out by a screen reader in place of the short visible label.
   */
  spoken: string;
  onPress: () => void;
}

const SwipeAction = ({ t, color, ink, icon, label, spoken, onPress }: SwipeActionProps) => (
  <Pressable
    role="button"
    aria-label={spoken}
    onPress={onPress}
    style={[styles.action, { backgroundColor: color }]}
  >
    <Icon name={icon} size={20} color={ink} />
    <AppText t={t} kind="caption" color={ink} numberOfLines={1}>
      {label}
    </AppText>
  </Pressable>
);

function Words({ t, contact, preview, unread }: ContactRowProps) {
  const { t: translate } = useTranslation();
  // Selects one boolean, so typing in other chats doesn't draw this row again.
  const isTyping = useTyping((s) => s.typing[contact.orvelId] ?? false);
  const isNew = unread > 0;
  // A contact whose name is still an ID gets the monospaced font.
  const isId = ORVEL_ID_RE.test(contact.name);
  // Read once, so that mute and expiry are judged at the same moment.
  const now = Date.now();
  const isMuted = contact.muted && muteActive(contact.mutedUntil, now);
  // `!= null` also rules out undefined, which is what a missing preview gives.
  const isPassing = preview?.expiresAt != null && preview.expiresAt > now;
  // Typing goes before unread: a row with both has the accent color, though `isNew` still sets its
  // weight.
  const lineColor = isTyping ? t.accent : isNew ? t.text : t.textDim;
  return (
    <>
      <View style={styles.texts}>
        <View style={styles.line}>
          <AppText
            t={t}
            kind="strong"
            numberOfLines={1}
            style={[styles.name, isNew && styles.bold, isId && styles.id]}
          >
            {contact.name}
          </AppText>
          {contact.pinned ? (
            <AppText t={t} kind="caption">
              📌
            </AppText>
          ) : null}
          {contact.verified ? <VerifiedTick t={t} /> : null}
          {isMuted ? <Icon name="BellOff" size={14} color={t.textFaint} /> : null}
        </View>
        <View style={styles.line}>
          <AppText
            t={t}
            kind="secondary"
            color={lineColor}
            numberOfLines={1}
            style={[styles.preview, isNew && styles.medium, isTyping && styles.typing]}
          >
            {isTyping ? translate("home.typing") : previewLine(preview, translate)}
          </AppText>
          {isPassing ? (
            <AppText t={t} kind="caption" color={t.accent} style={styles.tag}>
              {`⏱ ${translate("home.ephemeralTag")}`}
            </AppText>
          ) : null}
        </View>
      </View>
      <View style={styles.end}>
        <AppText t={t} kind="caption" color={isNew ? t.accent : t.textFaint}>
          {preview ? timeOfDay(preview.createdAt) : ""}
        </AppText>
        <UnreadBadge t={t} count={unread} />
      </View>
    </>
  );
}

/**
 * `name` and `preview` may shrink and `tag` may not, so a long text is cut while the mark beside
 * it stays whole. `overflow` clips the part of the row that a swipe pushes out on the left.
 */
const styles = StyleSheet.create({
  swipe: { overflow: "hidden" },
  actions: { position: "absolute", top: 0, bottom: 0, right: 0, flexDirection: "row" },
  action: { width: 72, alignItems: "center", justifyContent: "center", gap: 4 },
  row: {
    flexDirection: "row",
    alignItems: "center",
    gap: 14,
    minHeight: 76,
    paddingHorizontal: 16,
    paddingVertical: 12,
  },
  texts: { flex: 1, gap: 3 },
  line: { flexDirection: "row", alignItems: "center", gap: 6 },
  name: { flexShrink: 1 },
  bold: { fontFamily: FONTS.bold },
  id: { fontFamily: FONTS.monoMedium, fontSize: 15 },
  preview: { flexShrink: 1 },
  medium: { fontFamily: FONTS.medium },
  typing: { fontStyle: "italic" },
  tag: { flexShrink: 0 },
  end: { alignItems: "flex-end", alignSelf: "stretch", gap: 5, paddingTop: 3 },
});
