import { JetBrainsMono_400Regular } from "@expo-google-fonts/jetbrains-mono/400Regular";
import { JetBrainsMono_500Medium } from "@expo-google-fonts/jetbrains-mono/500Medium";
import { SpaceGrotesk_400Regular } from "@expo-google-fonts/space-grotesk/400Regular";
import { SpaceGrotesk_500Medium } from "@expo-google-fonts/space-grotesk/500Medium";
import { SpaceGrotesk_600SemiBold } from "@expo-google-fonts/space-grotesk/600SemiBold";
import { SpaceGrotesk_700Bold } from "@expo-google-fonts/space-grotesk/700Bold";
import { fontStack } from "@/platform/fontStack";
import type { FontFamily } from "@/platform/fontStack/types";

/** Loaded before the first screen. */
export const fontAssets: Record<FontFamily, number> = {
  SpaceGrotesk_400Regular,
  SpaceGrotesk_500Medium,
  SpaceGrotesk_600SemiBold,
  SpaceGrotesk_700Bold,
  JetBrainsMono_400Regular,
  JetBrainsMono_500Medium,
};

/** Text styles take a face from here: a font weight beside a family only fakes the bold letters. */
export const FONTS = {
  regular: fontStack("SpaceGrotesk_400Regular"),
  medium: fontStack("SpaceGrotesk_500Medium"),
  semiBold: fontStack("SpaceGrotesk_600SemiBold"),
  bold: fontStack("SpaceGrotesk_700Bold"),
  mono: fontStack("JetBrainsMono_400Regular"),
  monoMedium: fontStack("JetBrainsMono_500Medium"),
} as const;
