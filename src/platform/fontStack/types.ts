export type FontFamily =
  | "SpaceGrotesk_400Regular"
  | "SpaceGrotesk_500Medium"
  | "SpaceGrotesk_600SemiBold"
  | "SpaceGrotesk_700Bold"
  | "JetBrainsMono_400Regular"
  | "JetBrainsMono_500Medium";

/** The family as a text style names it, with what stands in for the letters that it lacks. */
export type FontStack = (family: FontFamily) => string;
