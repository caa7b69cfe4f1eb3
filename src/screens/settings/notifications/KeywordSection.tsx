/*
 * Shows the notification keywords as chips that can be removed, and turns the add button into a
 * text field while a new word is typed. The list lives in the preferences store: `add` and
 * `remove` read it at the moment they run and write back a new array, and the section redraws
 * through its subscription. Typed text sits in a ref while the field is open and reaches `add`
 * when the field unmounts, so blur, the done key and leaving the page share one path.
 */
import { useEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, TextInput, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import { Section } from "@/components/Section";
import { usePreferences } from "@/store/preferences";
import { rememberShownData } from "@/store/shownData";
import { FONTS, useTheme } from "@/theme";

function add(typed: string): void {
  // Cleaned before the comparison: " Urgent " is stored as "urgent", and "URGENT" typed later
  // finds it there and changes nothing.
  const keyword = typed.trim().toLowerCase();
  const { notifKeywords, set } = usePreferences.getState();
  // A field that was left blank ends here. Duplicates must stay out because the word is also the
  // React key of its chip and what `remove` matches on.
  if (keyword === "" || notifKeywords.includes(keyword)) return;
  void set("notifKeywords", [...notifKeywords, keyword]);
}

function remove(keyword: string): void {
  // A second press on the same chip filters out nothing and writes the same words back.
  const { notifKeywords, set } = usePreferences.getState();
  void set(
    "notifKeywords",
    notifKeywords.filter((other) => other !== keyword),
  );
}

/** Words that notify even in a muted chat. */
export function KeywordSection({ disabled }: { disabled: boolean }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const keywords = usePreferences((s) => s.notifKeywords);
  // Disabling the section unmounts the field too, even while this is still true; the cleanup in
  // `KeywordField` then takes what was typed.
  const [isAdding, setAdding] = useState(false);
  const chip = [styles.chip, { borderColor: t.borderStrong, borderRadius: t.radiusS }];
  return (
    <Section t={t} label={translate("notifications.keywordsLabel")}>
      <View style={[styles.body, disabled && styles.disabled]}>
        <View style={styles.chips}>
          {keywords.map((keyword) => (
            <View key={keyword} style={[chip, styles.keyword, { backgroundColor: t.surface2 }]}>
              <AppText t={t} kind="mono" numberOfLines={1} style={styles.text}>
                {keyword}
              </AppText>
              <Pressable
                role="button"
                aria-label={`${translate("common.remove")}: ${keyword}`}
                disabled={disabled}
                onPress={() => remove(keyword)}
                style={styles.remove}
              >
                <Icon name="X" size={16} color={t.textDim} />
              </Pressable>
            </View>
          ))}
          {isAdding && !disabled ? (
            <KeywordField onDone={() => setAdding(false)} />
          ) : (
            <Pressable
              role="button"
              disabled={disabled}
              onPress={() => setAdding(true)}
              style={chip}
            >
              <AppText t={t} kind="mono" color={t.accent}>
                {translate("notifications.addBtn")}
              </AppText>
            </Pressable>
          )}
        </View>
        <AppText t={t} kind="secondary">
          {translate("notifications.keywordsDesc")}
        </AppText>
      </View>
    </Section>
  );
}

/** Takes what was typed however the user leaves it, but never into the decoy. */
function KeywordField({ onDone }: { onDone: () => void }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  // A ref, because the cleanup below closes over the first render: state would still read ""
  // there, while the ref gives the latest text.
  const typed = useRef("");
  useEffect(() => {
    // Has to be called on mount and asked on unmount, as it is the change between these two
    // moments that matters.
    const isStillShown = rememberShownData();
    return () => {
      if (isStillShown()) add(typed.current);
    };
  }, []);
  return (
    <TextInput
      autoFocus
      autoCapitalize="none"
      autoCorrect={false}
      enterKeyHint="done"
      onChangeText={(text) => {
        typed.current = text;
      }}
      onBlur={onDone}
      placeholder={translate("notifications.keywordPlaceholder")}
      placeholderTextColor={t.textDim}
      cursorColor={t.accent}
      style={[
        styles.chip,
        styles.field,
        { borderColor: t.accent, borderRadius: t.radiusS, color: t.text },
      ]}
    />
  );
}

/**
 * The remove button is 2 lower, 46, since the chip's border takes 1 at the top and 1 at the bottom
 * of this height.
 */
const HEIGHT = 48;

const styles = StyleSheet.create({
  body: { gap: 12, padding: 16 },
  disabled: { opacity: 0.5 },
  chips: { flexDirection: "row", flexWrap: "wrap", gap: 8 },
  chip: {
    minHeight: HEIGHT,
    maxWidth: "100%",
    paddingHorizontal: 14,
    borderWidth: 1,
    flexDirection: "row",
    alignItems: "center",
  },
  keyword: { paddingRight: 0 },
  text: { flexShrink: 1 },
  remove: { width: 44, height: HEIGHT - 2, alignItems: "center", justifyContent: "center" },
  field: {
    width: 140,
    fontFamily: FONTS.mono,
    fontSize: 14,
    outlineStyle: "solid",
    outlineWidth: 0,
  },
});
