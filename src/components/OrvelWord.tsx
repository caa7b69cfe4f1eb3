/*
 * Writes the name in the display font and text colour of the theme; `compact` chooses the shorter
 * of two words.
 */
import { Text } from "react-native";
import type { ThemePalette } from "@/theme";

interface OrvelWordProps {
  t: ThemePalette;
  size?: number;
  compact?: boolean;
}

export function OrvelWord({ t, size = 22, compact = false }: OrvelWordProps) {
  return (
    <Text style={{ color: t.text, fontFamily: t.fontDisplay, fontSize: size }}>
      {compact ? "Orvel" : "Corvane"}
    </Text>
  );
}
