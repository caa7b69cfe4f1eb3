import type { ReactNode } from "react";
import { ScrollView, StyleSheet } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { AboveKeyboard } from "@/components/AboveKeyboard";
import { BackButton } from "@/components/BackButton";
import { TopBar } from "@/components/TopBar";
import { useTheme } from "@/theme";

interface SettingsPageProps {
  title: string;
  onBack: () => void;
  /** At the end of the title bar. */
  right?: ReactNode;
  children: ReactNode;
}

/** Sections under a large title. */
export function SettingsPage({ title, onBack, right, children }: SettingsPageProps) {
  const { t } = useTheme();
  const { bottom } = useSafeAreaInsets();
  return (
    <AboveKeyboard style={[styles.page, { backgroundColor: t.bg }]}>
      <TopBar t={t} big title={title} left={<BackButton t={t} onPress={onBack} />} right={right} />
      <ScrollView
        keyboardShouldPersistTaps="handled"
        contentContainerStyle={{ paddingBottom: bottom + 24 }}
      >
        {children}
      </ScrollView>
    </AboveKeyboard>
  );
}

const styles = StyleSheet.create({ page: { flex: 1 } });
