/*
 * Shows a finished photo with its badge, a caption field and a send button, as the last step
 * before sending. It keeps no state: the caption, the sending flag and both actions come from the
 * owner. The layout is a column in which the photo takes the room that the buttons and the caption
 * leave.
 */
import { useTranslation } from "react-i18next";
import { ActivityIndicator, Pressable, StyleSheet, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { AboveKeyboard } from "@/components/AboveKeyboard";
import { AppText } from "@/components/AppText";
import { BackButton } from "@/components/BackButton";
import { roomBelow } from "@/components/metrics";
import { NewButtons } from "@/components/NewButtons";
import { Picture } from "@/components/Picture";
import { TextField } from "@/components/TextField";
import type { WritingField } from "@/components/useWriting";
import type { ThemePalette } from "@/theme";
import { Badge } from "./Badge";

/**
 * The field itself enforces this, so longer input doesn't reach the owner.
 */
const MAX_CAPTION_LENGTH = 200;

interface ConfirmPhotoProps {
  t: ThemePalette;
  uri: string;
  /**
   * Spread onto the text field after the other props, so a prop of the same name in it would win.
   */
  caption: WritingField;
  /**
   * Disables the button, dims it and adds a spinner. The owner has to set it as soon as sending
   * starts, since nothing else here holds back a second press.
   */
  isSending: boolean;
  /**
   * Stays available during sending, so the owner must expect it then.
   */
  onBack: () => void;
  onSend: () => void;
}

/** The photo as the recipient will see it. */
export function ConfirmPhoto({ t, uri, caption, isSending, ...on }: ConfirmPhotoProps) {
  const { t: translate } = useTranslation();
  // The inset goes into the padding under the caption, so the text there keeps clear of the
  // system's bar.
  const { bottom } = useSafeAreaInsets();
  return (
    <AboveKeyboard style={[styles.all, { backgroundColor: t.bg }]}>
      <NewButtons style={styles.top}>
        <BackButton t={t} onPress={on.onBack} />
        <Pressable
          role="button"
          aria-busy={isSending}
          disabled={isSending}
          onPress={on.onSend}
          style={[
            styles.send,
            { backgroundColor: t.accent, borderRadius: t.radius },
            isSending && styles.busy,
          ]}
        >
          {isSending ? <ActivityIndicator color={t.accentInk} /> : null}
          <AppText t={t} kind="label" color={t.accentInk}>
            {translate(isSending ? "viewOnce.sending" : "viewOnce.sendBtn")}
          </AppText>
        </Pressable>
      </NewButtons>
      <View style={styles.stage}>
        <Picture uri={uri} resizeMode="contain" style={StyleSheet.absoluteFill} />
        <Badge t={t} />
      </View>
      <View style={[styles.bottom, { paddingBottom: roomBelow(bottom) }]}>
        <TextField
          t={t}
          multiline
          maxLength={MAX_CAPTION_LENGTH}
          placeholder={translate("viewOnce.captionPlaceholder")}
          {...caption}
        />
        <AppText t={t} kind="label" style={styles.centred}>
          {translate("viewOnce.autoDestruct")}
        </AppText>
      </View>
    </AboveKeyboard>
  );
}

/**
 * `stage` needs its `flex: 1`: the picture and the badge in it are both positioned absolutely and
 * give it no height of their own.
 */
const styles = StyleSheet.create({
  all: { flex: 1 },
  top: { flexDirection: "row", alignItems: "center", justifyContent: "space-between", padding: 4 },
  send: {
    flexDirection: "row",
    alignItems: "center",
    gap: 8,
    minHeight: 44,
    marginRight: 8,
    paddingHorizontal: 20,
  },
  busy: { opacity: 0.6 },
  stage: { flex: 1, backgroundColor: "#000000" },
  bottom: { gap: 10, padding: 12 },
  centred: { textAlign: "center" },
});
