import {
  createContext,
  type ReactNode,
  useCallback,
  useContext,
  useEffect,
  useMemo,
  useRef,
  useState,
} from "react";
import { useTranslation } from "react-i18next";
import { type GestureResponderEvent, type PointerEvent, StyleSheet, View } from "react-native";
import { Gesture } from "react-native-gesture-handler";
import Animated, {
  makeMutable,
  type SharedValue,
  useAnimatedStyle,
  useSharedValue,
  withSpring,
} from "react-native-reanimated";
import { scheduleOnRN } from "react-native-worklets";
import { AppText } from "@/components/AppText";
import { SwipeDetector } from "@/components/SwipeDetector";
import { useTheme } from "@/theme";

const HINT_WIDTH = 56;
const REPLY_THRESHOLD = 64;
const FURTHEST = 1.5 * HINT_WIDTH;
const SNAP_BACK_MS = 300;
const COMMIT = { mass: 1, damping: 18, stiffness: 220 };
const RETURN = { mass: 1, damping: 20, stiffness: 200 };

/** A message that was touched. */
interface Touched {
  x: SharedValue<number>;
  reply: () => void;
}

type Touch = (message: Touched, isFirstFinger: boolean) => void;

const TouchContext = createContext<Touch>(() => {});

interface SwipeableMessagesProps {
  children: ReactNode;
  disabled: boolean;
}

/**
 * A swipe to the left begins a reply. One gesture lies around the whole list, as most messages are never
 * swiped, and each would cost the chat time when it opens. It moves the message that was touched, of which
 * it may hear a little later.
 */
export function SwipeableMessages({ children, disabled }: SwipeableMessagesProps) {
  const held = useSharedValue<Touched | null>(null);
  useEffect(
    () => () => {
      held.value = null; // the phone's drawing thread would keep the message in memory for good
    },
    [held],
  );
  const gesture = useMemo(
    () =>
      Gesture.Pan()
        .enabled(!disabled)
        .activeOffsetX([-10, 10])
        .failOffsetY([-15, 15])
        .onBegin(() => {
          "worklet";
          held.value = null;
        })
        .onUpdate(({ translationX }) => {
          "worklet";
          if (held.value) held.value.x.value = Math.min(0, Math.max(-FURTHEST, translationX));
        })
        .onEnd(({ translationX }) => {
          "worklet";
          const message = held.value;
          if (!message) return;
          if (translationX > -REPLY_THRESHOLD) {
            message.x.value = withSpring(0, RETURN);
            return;
          }
          message.x.value = withSpring(-HINT_WIDTH, COMMIT);
          scheduleOnRN(message.reply);
        }),
    [disabled, held],
  );
  const touch = useCallback<Touch>(
    (message, isFirstFinger) =>
      held.modify((last) => {
        "worklet";
        if (last && !isFirstFinger) return last;
        if (last) last.x.value = withSpring(0, RETURN); // touched before this swipe, and told late
        return message;
      }),
    [held],
  );
  return (
    <SwipeDetector gesture={gesture}>
      <View style={styles.list}>
        <TouchContext value={touch}>{children}</TouchContext>
      </View>
    </SwipeDetector>
  );
}

interface SwipeableMessageProps {
  children: ReactNode;
  onReply: () => void;
  disabled?: boolean;
}

/** One of them. What it needs to move is made once it is touched. */
export function SwipeableMessage({ children, onReply, disabled = false }: SwipeableMessageProps) {
  const tell = useContext(TouchContext);
  const [x, setX] = useState<SharedValue<number> | null>(null);
  const place = useMemo(() => x && { transform: [{ translateX: x }] }, [x]);
  const latest = useRef(onReply);
  useEffect(() => {
    latest.current = onReply;
  }, [onReply]);
  const touch = (isFirstFinger: boolean) => {
    if (disabled) return;
    const own = x ?? makeMutable(0);
    setX(own);
    const reply = () => {
      latest.current();
      // Not after the spring, which takes long to come to rest.
      setTimeout(() => {
        own.value = withSpring(0, RETURN);
      }, SNAP_BACK_MS);
    };
    tell({ x: own, reply }, isFirstFinger);
  };
  return (
    <View
      onTouchStart={({ nativeEvent }: GestureResponderEvent) =>
        touch(nativeEvent.touches.length === 1)
      }
      onPointerDown={({ nativeEvent }: PointerEvent) => {
        if (nativeEvent.pointerType !== "touch") touch(true); // only browsers tell of a mouse
      }}
      style={styles.message}
    >
      {x ? <ReplyHint x={x} /> : null}
      {/* From the start: in another view the bubble would lose the finger. */}
      <Animated.View style={place}>{children}</Animated.View>
    </View>
  );
}

function ReplyHint({ x }: { x: SharedValue<number> }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const hint = useAnimatedStyle(() => ({ opacity: Math.min(1, -x.value / HINT_WIDTH) }), [x]);
  return (
    <Animated.View aria-hidden style={[styles.hint, { backgroundColor: t.accent }, hint]}>
      <AppText t={t} kind="strong" color={t.accentInk}>
        {translate("chat.replyIcon")}
      </AppText>
    </Animated.View>
  );
}

const styles = StyleSheet.create({
  list: { flex: 1 },
  message: { overflow: "hidden" },
  hint: {
    position: "absolute",
    top: 0,
    bottom: 0,
    right: 0,
    width: HINT_WIDTH,
    alignItems: "center",
    justifyContent: "center",
    borderRadius: 14,
  },
});
