/*
 * Lays out a centred page that other screens fill with their own words: status, picture, title,
 * texts, the caller's children and last the action button. The optional parts take no room when
 * they are left out, except the picture, which the brand mark replaces.
 */
import type { ReactNode } from "react";
import { StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { ScrollView } from "@/components/lists";
import { OrvelMark } from "@/components/OrvelMark";
import { PrimaryButton } from "@/components/PrimaryButton";
import { useTheme } from "@/theme";

interface NoticeProps {
  title: string;
  /**
   * Each text is also its React key, so no two may be the same.
   */
  texts: readonly string[];
  /** In the place of the brand mark. */
  picture?: ReactNode;
  /** A word on the state, above everything. */
  status?: { text: string; color: string };
  /**
   * Drawn below the children. A screen that wants its button elsewhere passes it as a child
   * instead.
   */
  action?: { label: string; onPress: () => void };
  /** Below the texts. */
  children?: ReactNode;
}

/** A page of few words: what is the matter, and what can be done. */
export function Notice({ title, texts, picture, status, action, children }: NoticeProps) {
  const { t } = useTheme();
  return (
    <ScrollView
      style={{ backgroundColor: t.bg }}
      contentContainerStyle={styles.page}
      alwaysBounceVertical={false}
    >
      {status ? (
        <View role="status" style={styles.status}>
          <View style={[styles.dot, { backgroundColor: status.color }]} />
          <AppText t={t} kind="label" color={status.color}>
            {status.text}
          </AppText>
        </View>
      ) : null}
      {picture ?? <OrvelMark t={t} size={56} />}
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
      {children}
      {action ? <PrimaryButton t={t} {...action} /> : null}
    </ScrollView>
  );
}

/**
 * flexGrow lets a short page fill the screen, so that it can be centred, and a long one grow
 * beyond it and scroll; a fixed height would cut it off.
 */
const styles = StyleSheet.create({
  page: { flexGrow: 1, alignItems: "center", justifyContent: "center", gap: 28, padding: 32 },
  status: { flexDirection: "row", alignItems: "center", gap: 8 },
  dot: { width: 7, height: 7, borderRadius: 4 },
  texts: { gap: 12, alignSelf: "stretch" },
  text: { textAlign: "center" },
});
