import { type ReactNode, useRef } from "react";
import { type ScrollViewInstance, StyleSheet } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { AboveKeyboard } from "@/components/AboveKeyboard";
import { BackButton } from "@/components/BackButton";
import { ScrollView } from "@/components/lists";
import { TopBar } from "@/components/TopBar";
import { useTheme } from "@/theme";

interface SettingsPageProps {
  title: string;
  onBack: () => void;
  /** At the end of the title bar. */
  right?: ReactNode;
  /** What the user waits for stands at the end, which a small phone doesn't show. */
  endsWithAnswer?: boolean;
  children: ReactNode;
}

/** Sections under a large title. */
export function SettingsPage(props: SettingsPageProps) {
  const { title, onBack, right, endsWithAnswer = false, children } = props;
  const { t } = useTheme();
  const { bottom } = useSafeAreaInsets();
  const scrollView = useRef<ScrollViewInstance>(null);
  return (
    <AboveKeyboard style={[styles.page, { backgroundColor: t.bg }]}>
      <TopBar t={t} big title={title} left={<BackButton t={t} onPress={onBack} />} right={right} />
      <ScrollView
        ref={scrollView}
        onContentSizeChange={() => endsWithAnswer && scrollView.current?.scrollToEnd()}
        contentContainerStyle={{ paddingBottom: bottom + 24 }}
      >
        {children}
      </ScrollView>
    </AboveKeyboard>
  );
}

const styles = StyleSheet.create({ page: { flex: 1 } });
