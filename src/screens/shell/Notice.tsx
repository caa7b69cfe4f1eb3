import { ScrollView, StyleSheet, Text, View } from "react-native";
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
        <Text role="heading" style={[styles.title, { color: t.text, fontFamily: t.fontDisplay }]}>
          {title}
        </Text>
        {texts.map((text) => (
          <Text key={text} style={[styles.text, { color: t.textDim, fontFamily: t.font }]}>
            {text}
          </Text>
        ))}
      </View>
      {action ? <PrimaryButton t={t} {...action} /> : null}
    </ScrollView>
  );
}

const styles = StyleSheet.create({
  page: { flexGrow: 1, alignItems: "center", justifyContent: "center", gap: 28, padding: 32 },
  texts: { gap: 12 },
  title: { fontSize: 24, lineHeight: 30, textAlign: "center" },
  text: { fontSize: 16, lineHeight: 24, textAlign: "center" },
});
