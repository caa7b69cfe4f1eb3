/*
 * A sheet from the bottom that asks for a date and a time as typed text and gives the caller the
 * moment in epoch milliseconds. The fields start with a proposal a few minutes ahead, typing is
 * shaped by formatters, and the preview follows the text. Confirming parses what was typed and
 * refuses what is unreadable or too soon; otherwise it hands over the moment and then closes.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { AboveKeyboard } from "@/components/AboveKeyboard";
import { AppText } from "@/components/AppText";
import { ButtonRow } from "@/components/ButtonRow";
import { GhostButton } from "@/components/GhostButton";
import { ScrollView } from "@/components/lists";
import { Modal } from "@/components/Modal";
import { PrimaryButton } from "@/components/PrimaryButton";
import { TextField } from "@/components/TextField";
import { themedAlert } from "@/components/themedAlert";
import { useLargeText } from "@/components/useLargeText";
import { useWindowAnimation } from "@/components/useWindowAnimation";
import { useWriting } from "@/components/useWriting";
import { useTheme } from "@/theme";
import { parseDateTime, previewText, withColon, withDashes, writtenDate } from "./dateTime";

/**
 * Five minutes ahead, well beyond the minimum of one minute, so the proposal can be confirmed as
 * it stands if the user doesn't linger.
 */
const PROPOSED_DELAY_MS = 300_000;
const MIN_DELAY_MS = 60_000;

interface SchedulePickerProps {
  visible: boolean;
  onClose: () => void;
  /** Epoch ms. */
  onConfirm: (sendAt: number) => void;
}

/** Asks when something is to be sent. */
export function SchedulePicker({ visible, onClose, onConfirm }: SchedulePickerProps) {
  const { t: translate } = useTranslation();
  const animationType = useWindowAnimation("slide", visible);
  // The dimmed area, the back gesture through onRequestClose and the cancel button all end in
  // onClose without a time being given.
  return (
    <Modal
      transparent
      statusBarTranslucent
      navigationBarTranslucent
      visible={visible}
      animationType={animationType}
      onRequestClose={onClose}
    >
      <AboveKeyboard style={styles.place}>
        <Pressable aria-label={translate("common.cancel")} onPress={onClose} style={styles.dim} />
        <Sheet onClose={onClose} onConfirm={onConfirm} />
      </AboveKeyboard>
    </Modal>
  );
}

function Sheet({ onClose, onConfirm }: Omit<SchedulePickerProps, "visible">) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { bottom } = useSafeAreaInsets();
  const isLarge = useLargeText();
  // The initializer runs once per mount, so the proposal doesn't move on with each render. Opened
  // at 14:58, the sheet proposes 15:03.
  const [proposed] = useState(() => writtenDate(new Date(Date.now() + PROPOSED_DELAY_MS)));
  // The pair holds the date first and the time second; each becomes the starting text of its own
  // field.
  const date = useWriting(proposed[0]);
  const time = useWriting(proposed[1]);

  // Serves both the button and submitting from the time field. The texts are read at that moment
  // through current, not from the last render.
  const confirm = () => {
    const sendAt = parseDateTime(date.current(), time.current())?.getTime();
    // Explains the refusal and leaves the sheet open, with what was typed still there to correct.
    const refuse = (reason: "invalidDate" | "tooSoon") =>
      themedAlert(
        translate(`schedulePicker.${reason}Title`),
        translate(`schedulePicker.${reason}Desc`),
      );
    // Comes first because an unreadable input has no time to compare.
    if (sendAt === undefined) return refuse("invalidDate");
    // Measured from now, not from when the sheet opened. A moment 40 seconds ahead is refused, one
    // exactly 60 seconds ahead passes. A proposal left standing for more than about four minutes
    // is refused as well.
    if (sendAt < Date.now() + MIN_DELAY_MS) return refuse("tooSoon");
    onConfirm(sendAt);
    onClose();
  };

  // In both fields onChange comes after the spread, so it replaces the field's own handler and
  // passes the text through the formatter first. The lengths 10 and 5 fit 2025-12-31 and 15:30
  // with their separators. With large text the fields stand below each other instead of sharing a
  // row. The bottom padding is the larger of the inset and 16: an inset of 34 gives 34, none gives
  // 16.
  return (
    <ScrollView
      alwaysBounceVertical={false}
      style={[styles.sheet, { backgroundColor: t.surface }]}
      contentContainerStyle={[styles.content, { paddingBottom: Math.max(bottom, 16) }]}
    >
      <View style={[styles.handle, { backgroundColor: t.borderStrong }]} />
      <AppText t={t} kind="heading">
        {translate("schedulePicker.title")}
      </AppText>
      <View style={[styles.preview, { backgroundColor: t.surface2, borderRadius: t.radius }]}>
        <AppText t={t} kind="label">
          {translate("schedulePicker.sendsOn")}
        </AppText>
        <AppText t={t} kind="strong" color={t.accent} aria-live="polite">
          {previewText(date.text, time.text)}
        </AppText>
      </View>
      <View style={[styles.fields, !isLarge && styles.line]}>
        <TextField
          t={t}
          keyboard="digits"
          maxLength={10}
          label={translate("schedulePicker.date")}
          aria-label={translate("schedulePicker.dateA11y")}
          placeholder="2025-12-31"
          {...date.field}
          onChange={(typed) => date.field.onChange(withDashes(typed))}
          style={!isLarge && styles.date}
        />
        <TextField
          t={t}
          keyboard="digits"
          maxLength={5}
          label={translate("schedulePicker.time")}
          aria-label={translate("schedulePicker.timeA11y")}
          placeholder="15:30"
          {...time.field}
          onChange={(typed) => time.field.onChange(withColon(typed))}
          onSubmit={confirm}
          style={!isLarge && styles.half}
        />
      </View>
      <ButtonRow>
        <GhostButton
          t={t}
          label={translate("common.cancel")}
          aria-label={translate("schedulePicker.cancelA11y")}
          onPress={onClose}
        />
        <PrimaryButton
          t={t}
          label={translate("chat.schedule")}
          aria-label={translate("schedulePicker.confirmA11y")}
          onPress={confirm}
        />
      </ButtonRow>
    </ScrollView>
  );
}

/**
 * Without flexGrow 0 the scroll view would stretch over the free height instead of staying as tall
 * as its content. In a row the date gets 1.3 parts to the time's 1, as its text is longer.
 */
const styles = StyleSheet.create({
  place: { flex: 1, justifyContent: "flex-end" },
  dim: { position: "absolute", inset: 0, backgroundColor: "rgba(0,0,0,0.5)" },
  sheet: {
    alignSelf: "center",
    width: "100%",
    maxWidth: 480,
    flexGrow: 0,
    borderTopLeftRadius: 22,
    borderTopRightRadius: 22,
  },
  content: { gap: 16, padding: 16 },
  handle: { alignSelf: "center", width: 40, height: 4, borderRadius: 2 },
  preview: { gap: 4, padding: 16 },
  fields: { gap: 12 },
  line: { flexDirection: "row" },
  date: { flex: 1.3 },
  half: { flex: 1 },
});
