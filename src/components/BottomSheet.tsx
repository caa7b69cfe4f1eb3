/*
 * Draws a modal that dims the screen and puts a titled sheet at its lower edge, with the caller's
 * children under the header. The dimming layer comes before the sheet in the tree, so it lies
 * behind it and gets only the taps beside it. Whether the sheet shows is up to the caller: the
 * ways out call onClose, and nothing here hides it. The cover is drawn last and inside the same
 * modal, so it lies over both sheet and dimming.
 */
import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import { Keyboard, Pressable, StyleSheet, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import type { ThemePalette } from "@/theme";
import { AppText } from "./AppText";
import { IconButton } from "./IconButton";
import { Modal } from "./Modal";
import { NewWindow } from "./NewWindow";
import { useWindowAnimation } from "./useWindowAnimation";

interface BottomSheetProps {
  t: ThemePalette;
  visible: boolean;
  title: string;
  /** The cross, the back key, a tap beside the sheet: unless that only closes the keyboard. */
  onClose: () => void;
  children: ReactNode;
  /** Lies over the whole screen, in place of another modal. */
  cover?: ReactNode;
}

/** Comes up from the lower edge over the dimmed screen. */
export function BottomSheet(props: BottomSheetProps) {
  const { t, visible, title, onClose, children, cover } = props;
  const { t: translate } = useTranslation();
  // The top inset becomes padding of the window, so a tall sheet ends below the status bar. The
  // bottom inset counts as at least 12, plus 8: an inset of 0 gives 20, one of 34 gives 42.
  const { top, bottom } = useSafeAreaInsets();
  const animationType = useWindowAnimation("slide", visible);
  return (
    <Modal
      transparent
      statusBarTranslucent
      visible={visible}
      animationType={animationType}
      onRequestClose={onClose}
    >
      <NewWindow style={[styles.all, { paddingTop: top }]}>
        <Pressable
          aria-label={translate("common.cancel")}
          onPress={() => (Keyboard.isVisible() ? Keyboard.dismiss() : onClose())}
          style={styles.dim}
        />
        <View
          style={[
            styles.sheet,
            { backgroundColor: t.surface, paddingBottom: Math.max(bottom, 12) + 8 },
          ]}
        >
          <View style={styles.header}>
            <AppText t={t} kind="heading" role="heading" style={styles.title}>
              {title}
            </AppText>
            <IconButton t={t} icon="X" label={translate("common.cancel")} onPress={onClose} />
          </View>
          {children}
        </View>
      </NewWindow>
      {cover}
    </Modal>
  );
}

/**
 * As the sheet may shrink, long children can't push it past the top padding. On wide screens it
 * stops at 480 and stays centred.
 */
const styles = StyleSheet.create({
  all: { flex: 1, justifyContent: "flex-end" },
  dim: { position: "absolute", inset: 0, backgroundColor: "rgba(0,0,0,0.5)" },
  sheet: {
    flexShrink: 1,
    alignSelf: "center",
    width: "100%",
    maxWidth: 480,
    gap: 14,
    paddingHorizontal: 20,
    paddingTop: 8,
    borderTopLeftRadius: 22,
    borderTopRightRadius: 22,
  },
  header: { flexDirection: "row", alignItems: "center", marginRight: -10 },
  title: { flex: 1 },
});
