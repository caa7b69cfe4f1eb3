/*
 * Draws the editable part of a poll: a question, one lettered row for each option, and a button
 * for another row while the maximum isn't reached. It keeps no state of its own. The poll comes in
 * as a prop, and an edit goes out through onChange as a function that makes the next poll from the
 * latest one. The caller applies that function and draws again with the result. Texts are passed
 * on as typed, since cleaning them is left to cleanPoll.
 */
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { FieldLabel } from "@/components/FieldLabel";
import { Icon } from "@/components/Icon";
import { IconButton } from "@/components/IconButton";
import { TextField } from "@/components/TextField";
import { useTheme } from "@/theme";
import {
  letterOf,
  MAX_OPTION_LENGTH,
  MAX_OPTIONS,
  MAX_QUESTION_LENGTH,
  MIN_OPTIONS,
  type Poll,
} from "./pollText";

interface PollFieldsProps {
  /**
   * Its options may be empty texts: a new row starts as one.
   */
  poll: Poll;
  /** Of what was written last, which may not be drawn yet. */
  onChange: (change: (poll: Poll) => Poll) => void;
}

/** A question, and two to six options. */
export function PollFields({ poll, onChange }: PollFieldsProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { question, options } = poll;
  // Changes the options and keeps the question of the latest poll. The change is given the latest
  // options, not the drawn ones: two quick taps on the add button at 2 options give 3 and then 4,
  // where a list built from the drawn options would give 3 twice.
  const changeOptions = (change: (options: readonly string[]) => string[]) =>
    onChange((latest) => ({ ...latest, options: change(latest.options) }));
  // An option has no id, so its place serves as key, letter and index. Without B, the C of A, B, C
  // becomes the new B. The X is drawn only above MIN_OPTIONS, so a poll of two options shows none.
  return (
    <>
      <TextField
        t={t}
        multiline
        rows={2}
        label={translate("poll.question").toUpperCase()}
        placeholder={translate("poll.question")}
        maxLength={MAX_QUESTION_LENGTH}
        value={question}
        onChange={(text) => onChange((latest) => ({ ...latest, question: text }))}
      />
      <FieldLabel
        t={t}
        text={`${translate("poll.options").toUpperCase()} (${options.length}/${MAX_OPTIONS})`}
      />
      {options.map((option, place) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: an option is known by its letter
        <View key={place} style={styles.option}>
          <View style={[styles.letter, { borderColor: t.accent }]}>
            <AppText t={t} kind="caption" color={t.accent}>
              {letterOf(place)}
            </AppText>
          </View>
          <TextField
            t={t}
            placeholder={translate("poll.optionPlaceholder", { letter: letterOf(place) })}
            maxLength={MAX_OPTION_LENGTH}
            value={option}
            onChange={(text) =>
              changeOptions((latest) => latest.map((one, at) => (at === place ? text : one)))
            }
            style={styles.grow}
          />
          {options.length > MIN_OPTIONS ? (
            <IconButton
              t={t}
              icon="X"
              label={translate("groupPosts.removeOption")}
              onPress={() => changeOptions((latest) => latest.filter((_, at) => at !== place))}
            />
          ) : null}
        </View>
      ))}
      {options.length < MAX_OPTIONS ? (
        <Pressable
          role="button"
          onPress={() => changeOptions((latest) => [...latest, ""])}
          style={styles.add}
        >
          <Icon name="Plus" size={18} color={t.accent} />
          <AppText t={t} color={t.accent}>
            {translate("poll.addOption")}
          </AppText>
        </Pressable>
      ) : null}
    </>
  );
}

const styles = StyleSheet.create({
  option: { flexDirection: "row", alignItems: "center", gap: 10 },
  letter: {
    width: 28,
    height: 28,
    borderRadius: 14,
    borderWidth: 1.5,
    alignItems: "center",
    justifyContent: "center",
  },
  grow: { flex: 1 },
  add: { flexDirection: "row", alignItems: "center", gap: 8, minHeight: 48 },
});
