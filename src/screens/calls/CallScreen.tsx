/*
 * Draws a call with one contact from the call store, and asks to be closed once the status there
 * is "idle". The status decides what can be done: the grip for minimizing and the fingerprint card
 * appear only while "in-call". The media decides what lies behind: the video with the self view,
 * or the backdrop with an avatar in the header. `CallScreen` reads the fingerprint once and gives
 * the same value to the card and to the controls, while `Status` reads its own line from the
 * store.
 */
import { useEffect } from "react";
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import { ScrollView } from "@/components/lists";
import { themedAlert } from "@/components/themedAlert";
import { useLargeText } from "@/components/useLargeText";
import { type CallStatus, useCall } from "@/store/call";
import { FONTS, VAULT_DARK as t } from "@/theme";
import { Backdrop } from "./Backdrop";
import { CallerAvatar } from "./CallerAvatar";
import { CallControls } from "./call/CallControls";
import { CallVideo, FlipCamera, SelfView } from "./call/CallVideo";
import { FingerprintCard } from "./call/FingerprintCard";
import { useCallSounds } from "./call/useCallSounds";
import { useFingerprint } from "./call/useFingerprint";
import { type Caller, useCaller } from "./caller";
import { useCallTime } from "./useCallTime";

interface CallScreenProps {
  /** The call is over, and forgotten. */
  onClose: () => void;
  /**
   * Nothing here ends the call when this is used; it can be pressed only while "in-call".
   */
  onMinimize: () => void;
}

/** A call with one contact, from its first ring to its end. */
export function CallScreen({ onClose, onMinimize }: CallScreenProps) {
  // Named in full because `t` is the dark palette in this file, whatever theme the rest of the app
  // has.
  const { t: translate } = useTranslation();
  const status = useCall((s) => s.status);
  const isVideo = useCall((s) => s.media === "video");
  const isLarge = useLargeText();
  // The contact can be missing, so its colour needs the fallback to `surface2` below.
  const caller = useCaller(useCall((s) => s.peer));
  const fingerprint = useFingerprint();
  useCallSounds();
  // Waits for an effect because closing changes the parent, which mustn't happen during a render.
  // "ended" isn't "idle": the screen stays with its closing words until the store moves on. An
  // `onClose` that is new on each render runs this again, so while idle it may be called more than
  // once.
  useEffect(() => {
    if (status === "idle") onClose();
  }, [status, onClose]);

  return (
    <View style={styles.page}>
      {isVideo ? (
        <CallVideo caller={caller} />
      ) : (
        <Backdrop top={caller.contact?.color ?? t.surface2} bottom={t.accent} />
      )}
      <View style={styles.handle}>
        {status === "in-call" ? (
          <Pressable
            role="button"
            aria-label={translate("call.minimize")}
            onPress={onMinimize}
            hitSlop={20}
            style={styles.touch}
          >
            <View style={styles.grip} />
          </Pressable>
        ) : null}
      </View>
      <ScrollView style={styles.middle} contentContainerStyle={styles.facts}>
        <View style={styles.top}>
          <Header caller={caller} hasPicture={!isVideo} />
          {isLarge ? null : <FlipCamera />}
        </View>
        {status === "in-call" ? <FingerprintCard fingerprint={fingerprint} /> : null}
      </ScrollView>
      {isVideo ? <SelfView /> : null}
      <CallControls fingerprint={fingerprint} />
    </View>
  );
}

/**
 * Without the avatar there is video, and the header keeps to 70% of the width to leave the self
 * view its place. Large text puts avatar and words side by side, which saves height.
 */
function Header({ caller, hasPicture }: { caller: Caller; hasPicture: boolean }) {
  const { t: translate } = useTranslation();
  const { name, isBareId } = caller;
  const isLarge = useLargeText();
  const explain = () => themedAlert(translate("call.alertTitle"), translate("call.alertDesc"));
  return (
    <View style={[styles.header, isLarge && styles.line, !hasPicture && styles.besideSelfView]}>
      {hasPicture ? <CallerAvatar caller={caller} size={80} /> : null}
      <View style={styles.words}>
        <Pressable
          role="button"
          aria-label={translate("call.info")}
          hitSlop={12}
          onPress={explain}
          style={styles.badge}
        >
          <Icon name="Lock" size={12} color={t.accent} />
          <AppText t={t} kind="label" color={t.accent} style={styles.badgeText}>
            {translate("call.badgeShort")}
          </AppText>
        </Pressable>
        <AppText
          t={t}
          kind="title"
          color="#ffffff"
          aria-live="polite"
          numberOfLines={2}
          style={isBareId && styles.bareId}
        >
          {name}
        </AppText>
        <Status />
      </View>
    </View>
  );
}

/**
 * "in-call" is left out because the running time stands there, and "idle" because it shows
 * nothing. Since the keys are optional, the compiler won't report a new status that lacks a text:
 * its line would stay empty.
 */
const STATUS_TEXTS: { readonly [Status in CallStatus]?: string } = {
  "outgoing-ringing": "call.calling",
  "incoming-ringing": "incomingCall.incoming",
  connecting: "call.connecting",
  ended: "call.ended",
};

function Status() {
  const { t: translate } = useTranslation();
  const status = useCall((s) => s.status);
  // Called in every status, as hooks must be, though the time is shown only while "in-call".
  const time = useCallTime(useCall((s) => s.startedAt));
  const text = STATUS_TEXTS[status];
  return (
    <AppText t={t} kind="mono" color="rgba(255,255,255,0.75)">
      {text ? translate(text) : status === "in-call" ? time : ""}
    </AppText>
  );
}

/**
 * `handle` keeps its 21 points while empty, just what the grip needs with its padding (8 + 5 + 8),
 * so nothing below jumps when the call connects. The "1f" added to the accent is its opacity, 31
 * of 255 or about 12%, which works only with a colour written as six hex digits.
 */
const styles = StyleSheet.create({
  page: { flex: 1, gap: 18, paddingHorizontal: 16, paddingTop: 12, paddingBottom: 24 },
  handle: { alignItems: "center", height: 21 },
  touch: { paddingHorizontal: 24, paddingVertical: 8 },
  grip: { width: 44, height: 5, borderRadius: 3, backgroundColor: "rgba(255,255,255,0.45)" },
  header: { alignItems: "flex-start", gap: 8 },
  line: { flexDirection: "row" },
  words: { flexShrink: 1, alignItems: "flex-start", gap: 8 },
  besideSelfView: { maxWidth: "70%" },
  badge: {
    flexDirection: "row",
    alignItems: "center",
    gap: 6,
    paddingHorizontal: 10,
    paddingVertical: 5,
    borderRadius: 12,
    backgroundColor: `${t.accent}1f`,
  },
  badgeText: { flexShrink: 1, fontSize: 10 },
  bareId: { fontFamily: FONTS.monoMedium, fontSize: 20 },
  /** Gives way where large letters need more room: the buttons always stay. */
  middle: { flex: 1 },
  facts: { flexGrow: 1, justifyContent: "space-between", gap: 4 },
  top: { gap: 18 },
});
