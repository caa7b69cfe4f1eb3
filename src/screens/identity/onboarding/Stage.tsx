import type { ReactNode } from "react";
import { ScrollView, StyleSheet, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { AboveKeyboard } from "@/components/AboveKeyboard";
import { NewButtons } from "@/components/NewButtons";
import { useLargeText } from "@/components/useLargeText";
import { useTheme } from "@/theme";

/** A page whose buttons are always in sight, unless large letters leave no room for the rest. */
export function Stage({ children, buttons }: { children: ReactNode; buttons?: ReactNode }) {
  const { t } = useTheme();
  const { bottom } = useSafeAreaInsets();
  const scrollsAll = useLargeText();
  const end = { paddingBottom: bottom + 24 };
  const row = buttons ? <NewButtons style={styles.buttons}>{buttons}</NewButtons> : null;
  return (
    <AboveKeyboard style={[styles.all, { backgroundColor: t.bg }]}>
      <ScrollView
        style={styles.all}
        contentContainerStyle={[styles.page, scrollsAll || !row ? end : null]}
        keyboardShouldPersistTaps="handled"
        alwaysBounceVertical={false}
      >
        <View style={styles.content}>{children}</View>
        {scrollsAll ? row : null}
      </ScrollView>
      {row && !scrollsAll ? <View style={[styles.foot, end]}>{row}</View> : null}
    </AboveKeyboard>
  );
}

const styles = StyleSheet.create({
  all: { flex: 1 },
  page: { flexGrow: 1, paddingHorizontal: 24, paddingTop: 20, gap: 28 },
  content: { flexGrow: 1, gap: 20 },
  buttons: { gap: 12 },
  foot: { paddingHorizontal: 24, paddingTop: 16 },
});
