import type { ReactNode } from "react";
import { ScrollView, StyleSheet, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { AboveKeyboard } from "@/components/AboveKeyboard";
import { useTheme } from "@/theme";

/** A page whose buttons stand at its end, and scroll with it on a small phone. */
export function Stage({ children, buttons }: { children: ReactNode; buttons?: ReactNode }) {
  const { t } = useTheme();
  const { bottom } = useSafeAreaInsets();
  return (
    <AboveKeyboard style={[styles.all, { backgroundColor: t.bg }]}>
      <ScrollView
        contentContainerStyle={[styles.page, { paddingBottom: bottom + 24 }]}
        keyboardShouldPersistTaps="handled"
        alwaysBounceVertical={false}
      >
        <View style={styles.content}>{children}</View>
        {buttons ? <View style={styles.buttons}>{buttons}</View> : null}
      </ScrollView>
    </AboveKeyboard>
  );
}

const styles = StyleSheet.create({
  all: { flex: 1 },
  page: { flexGrow: 1, paddingHorizontal: 24, paddingTop: 20, gap: 28 },
  content: { flexGrow: 1, gap: 20 },
  buttons: { gap: 12 },
});
