import { ScrollView, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { OrvelMark } from "@/components/OrvelMark";
import { PrimaryButton } from "@/components/PrimaryButton";
import { useTheme } from "@/theme";

interface NoticeProps {
  title: string;
  texts: readonly string[];
  action?: { label: string; onPress: () => void; disabled?: boolean };
}

/** A page of few words: what is the matter, and what can be done. */
export function Notice({ title, texts, action }: NoticeProps) {
  const { t } = useTheme();
  return (
    <ScrollView contentContainerStyle={styles.page}>
      <OrvelMark t={t} size={56} />
      <View style={styles.texts}>
        <AppText t={t} kind="title" style={styles.text}>
          {title}
        </AppText>
        {texts.map((text) => (
          <AppText key={text} t={t} color={t.textDim} style={styles.text}>
            {text}
          </AppText>
        ))}
      </View>
      {action ? <PrimaryButton t={t} {...action} /> : null}
    </ScrollView>
  );
}

const styles = StyleSheet.create({
  page: { flexGrow: 1, alignItems: "center", justifyContent: "center", gap: 28, padding: 32 },
  texts: { gap: 12 },
  text: { textAlign: "center" },
});
