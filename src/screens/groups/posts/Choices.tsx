/*
 * Draws a wrapping row of rounded radio buttons and reports the id of the one that is pressed. It
 * keeps no state, so the mark moves only when the caller passes another value.
 */
import { Pressable, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import type { ThemePalette } from "@/theme";

interface ChoicesProps<Id extends string> {
  t: ThemePalette;
  label: string;
  /**
   * Pairs in the order they are drawn. The id is the React key too, so it may occur only once.
   */
  choices: readonly (readonly [id: Id, label: string])[];
  /**
   * When no pair has this id, none is drawn as chosen.
   */
  value: Id;
  /**
   * Called for a tap on the chosen one as well.
   */
  onChange: (id: Id) => void;
}

/** Short words of which one holds. */
export function Choices<Id extends string>({
  t,
  label,
  choices,
  value,
  onChange,
}: ChoicesProps<Id>) {
  return (
    <View role="radiogroup" aria-label={label} style={styles.choices}>
      {choices.map(([id, name]) => {
        const isChosen = id === value;
        return (
          <Pressable
            key={id}
            role="radio"
            aria-checked={isChosen}
            onPress={() => onChange(id)}
            style={[
              styles.choice,
              { borderColor: t.borderStrong },
              isChosen && { backgroundColor: t.accent, borderColor: t.accent },
            ]}
          >
            <AppText t={t} kind="secondary" color={isChosen ? t.accentInk : t.text}>
              {name}
            </AppText>
          </Pressable>
        );
      })}
    </View>
  );
}

const styles = StyleSheet.create({
  choices: { flexDirection: "row", flexWrap: "wrap", gap: 8 },
  choice: {
    minHeight: 44,
    justifyContent: "center",
    borderWidth: 1,
    borderRadius: 22,
    paddingHorizontal: 16,
  },
});
