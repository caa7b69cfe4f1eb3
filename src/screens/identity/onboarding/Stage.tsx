import type { ReactNode } from "react";
import { StyleSheet, useWindowDimensions, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { AboveKeyboard } from "@/components/AboveKeyboard";
import { ScrollView } from "@/components/lists";
import { NewButtons } from "@/components/NewButtons";
import { useLargeText } from "@/components/useLargeText";
import { useTheme } from "@/theme";

/** In points of letters in their normal size. */
const LOWEST_WITH_FIELD = 700;

interface StageProps {
  children: ReactNode;
  buttons?: ReactNode;
  /** Among the rest is a field, which has to be in sight as well. */
  hasField?: boolean;
}

/** A page whose buttons are always in sight, unless large letters leave no room for the rest. */
export function Stage({ children, buttons, hasField = false }: StageProps) {
  const { t } = useTheme();
  const { bottom } = useSafeAreaInsets();
  const { height, fontScale } = useWindowDimensions();
  const isLarge = useLargeText();
  const isLow = hasField && height / fontScale < LOWEST_WITH_FIELD;
  const scrollsAll = isLarge || isLow;
  const end = { paddingBottom: bottom + 24 };
  const row = buttons ? <NewButtons style={styles.buttons}>{buttons}</NewButtons> : null;
  return (
    <AboveKeyboard style={[styles.all, { backgroundColor: t.bg }]}>
      <ScrollView
        style={styles.all}
        contentContainerStyle={[
          styles.page,
          isLow && styles.lowPage,
          scrollsAll || !row ? end : null,
        ]}
        alwaysBounceVertical={false}
      >
        <View style={[styles.content, isLow && styles.lowContent]}>{children}</View>
        {scrollsAll ? row : null}
      </ScrollView>
      {row && !scrollsAll ? <View style={[styles.foot, end]}>{row}</View> : null}
    </AboveKeyboard>
  );
}

const styles = StyleSheet.create({
  all: { flex: 1 },
  page: { flexGrow: 1, paddingHorizontal: 24, paddingTop: 20, gap: 28 },
  lowPage: { paddingTop: 8, gap: 12 },
  content: { flexGrow: 1, gap: 20 },
  lowContent: { gap: 6 },
  buttons: { gap: 12 },
  foot: { paddingHorizontal: 24, paddingTop: 16 },
});
