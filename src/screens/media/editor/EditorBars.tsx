/*
 * Draws the three rows of controls around a picture editor: the tools, the crop bar and the
 * caption bar. None of them keeps state. What is active, busy or undoable comes in through props,
 * and each press goes straight to a callback, so nothing changes here until the parent renders new
 * props. In all three `t` is the palette, which is why the translation function is renamed to
 * `translate`.
 */
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import type { IconName } from "@/components/icons";
import { TOUCH_SIZE } from "@/components/metrics";
import { TextField } from "@/components/TextField";
import type { WritingField } from "@/components/useWriting";
import { type ThemePalette, VAULT_DARK } from "@/theme";
import { RoundButton } from "./RoundButton";
import type { EditorMode } from "./useDrawing";

interface ToolsProps {
  t: ThemePalette;
  mode: EditorMode;
  /**
   * Takes precedence over `canUndo`: while it is true, the undo button is hidden even if there is
   * something to undo.
   */
  isCropping: boolean;
  isBusy: boolean;
  canUndo: boolean;
  onCancel: () => void;
  onCrop: () => void;
  onRotate: () => void;
  onMirror: () => void;
  onPen: () => void;
  onText: () => void;
  onUndo: () => void;
}

/**
 * The handlers are gathered in `on`. `isBusy` disables the tools but not the close button, so the
 * user can still leave while work is going on.
 */
export function Tools({ t, mode, isCropping, isBusy, canUndo, ...on }: ToolsProps) {
  const { t: translate } = useTranslation();
  // The order matters, because the buttons to show are cut from the ends of this list: crop has to
  // stay first and undo last. Each label is both translation key and React key, so no two may be
  // equal.
  const tools: { icon: IconName; label: string; onPress: () => void; isActive?: boolean }[] = [
    { icon: "Crop", label: "mediaEditor.crop", onPress: on.onCrop, isActive: isCropping },
    { icon: "Rotate", label: "mediaEditor.rotate", onPress: on.onRotate },
    { icon: "Flip", label: "mediaEditor.mirror", onPress: on.onMirror },
    { icon: "Pencil", label: "mediaEditor.draw", onPress: on.onPen, isActive: mode === "draw" },
    { icon: "Text", label: "mediaEditor.text", onPress: on.onText, isActive: mode === "text" },
    { icon: "Undo", label: "mediaEditor.undo", onPress: on.onUndo },
  ];
  // Cropping leaves only the crop button. Otherwise five tools are shown, or six with undo; with
  // the close button that makes seven at most, which is what a small phone has room for.
  const shown = isCropping ? tools.slice(0, 1) : canUndo ? tools : tools.slice(0, -1);
  return (
    <View style={styles.tools}>
      <RoundButton t={t} icon="X" label={translate("common.close")} onPress={on.onCancel} />
      <View style={styles.right}>
        {shown.map(({ label, ...tool }) => (
          <RoundButton key={label} t={t} label={translate(label)} disabled={isBusy} {...tool} />
        ))}
      </View>
    </View>
  );
}

interface CropBarProps {
  t: ThemePalette;
  isBusy: boolean;
  onCancel: () => void;
  onReset: () => void;
  onApply: () => void;
}

/**
 * Unlike the close button of the tools, cancel is disabled here too while `isBusy` holds, as are
 * reset and apply.
 */
export function CropBar({ t, isBusy, onCancel, onReset, onApply }: CropBarProps) {
  const { t: translate } = useTranslation();
  // Only the last entry sets `isMain`; for the others it is undefined, so they get white text and
  // no fill.
  const buttons = [
    { label: "common.cancel", onPress: onCancel },
    { label: "mediaEditor.reset", onPress: onReset },
    { label: "mediaEditor.apply", onPress: onApply, isMain: true },
  ];
  return (
    <View style={styles.cropBar}>
      {buttons.map(({ label, onPress, isMain }) => (
        <Pressable
          key={label}
          role="button"
          disabled={isBusy}
          onPress={onPress}
          style={[
            styles.cropButton,
            { borderRadius: t.radius },
            isMain && { backgroundColor: t.accent },
            isBusy && styles.busy,
          ]}
        >
          <AppText t={t} kind="strong" color={isMain ? t.accentInk : "#ffffff"}>
            {translate(label)}
          </AppText>
        </Pressable>
      ))}
    </View>
  );
}

interface CaptionBarProps {
  t: ThemePalette;
  caption: WritingField;
  placeholder: string;
  /** Null where it isn't offered. */
  isViewOnce: boolean | null;
  /**
   * Carries no value: the parent has to flip `isViewOnce` itself.
   */
  onViewOnce: () => void;
  isBusy: boolean;
  onSend: () => void;
}

/**
 * `isViewOnce` has three states: null leaves the switch out, false draws a pale disc, true one in
 * the accent colour. Its spoken label names what a press will do, so it is the "off" text while
 * the switch is on. `isBusy` reaches only the send button, which then shows a spinner and can't be
 * pressed; the field and the switch go on working. `placeholder` and `style` come after the spread
 * of `caption`, so they win over fields of the same name in it.
 */
export function CaptionBar({
  t,
  caption,
  placeholder,
  isViewOnce,
  isBusy,
  ...on
}: CaptionBarProps) {
  const { t: translate } = useTranslation();
  return (
    <View style={styles.captionBar}>
      <TextField
        t={{ ...VAULT_DARK, accent: t.accent }} // as all that lies on black
        multiline
        {...caption}
        placeholder={placeholder}
        style={styles.caption}
      />
      {isViewOnce === null ? null : (
        <Pressable
          role="switch"
          aria-label={translate(isViewOnce ? "mediaEditor.onceOff" : "mediaEditor.onceOn")}
          aria-checked={isViewOnce}
          onPress={on.onViewOnce}
          style={styles.once}
        >
          <View
            style={[
              styles.disc,
              { backgroundColor: isViewOnce ? t.accent : "rgba(255,255,255,0.14)" },
            ]}
          >
            <AppText t={t} kind="strong" color={isViewOnce ? t.accentInk : "#ffffff"}>
              1
            </AppText>
          </View>
        </Pressable>
      )}
      <RoundButton
        t={t}
        icon="Send"
        label={translate("chat.sendAccessibilityLabel")}
        isMain
        isBusy={isBusy}
        onPress={on.onSend}
      />
    </View>
  );
}

/**
 * The crop buttons share their row equally through `flex: 1`. In the caption bar `flex-end` keeps
 * the switch and the send button at the bottom while the multiline field grows upwards.
 */
const styles = StyleSheet.create({
  tools: { flexDirection: "row", justifyContent: "space-between", padding: 4 },
  right: { flexDirection: "row" },
  cropBar: { flexDirection: "row", gap: 8, paddingHorizontal: 12, paddingTop: 10 },
  cropButton: {
    flex: 1,
    minHeight: 48,
    alignItems: "center",
    justifyContent: "center",
  },
  busy: { opacity: 0.6 },
  captionBar: {
    flexDirection: "row",
    alignItems: "flex-end",
    paddingLeft: 12,
    paddingRight: 4,
    paddingTop: 10,
  },
  caption: { flex: 1, marginRight: 4 },
  once: { height: TOUCH_SIZE, justifyContent: "center", paddingHorizontal: 4 },
  disc: { width: 40, height: 40, borderRadius: 20, alignItems: "center", justifyContent: "center" },
});
