/*
 * Holds the colour choice in React state and hands the resulting palette and its setters to
 * everything below. The stored preferences fill that state once per opening; after that, a setter
 * changes the state first, for an immediate redraw, and then writes to the store. Effects carry
 * the outcome on to the page theme.
 */
import { type ReactNode, useEffect, useMemo, useState } from "react";
import { useColorScheme } from "react-native";
import { applyPageTheme, rememberPalette } from "@/platform/pageTheme";
import { usePreferences } from "@/store/preferences";
import { VAULT_DARK, VAULT_LIGHT } from "./palettes";
import { type Theme, ThemeContext } from "./useTheme";

interface Choice {
  /** The palette while the phone's appearance isn't followed. */
  dark: boolean;
  autoMode: boolean;
}

function storedChoice(): Choice {
  const { themeDark, themeAutoMode } = usePreferences.getState();
  return { dark: themeDark, autoMode: themeAutoMode };
}

async function storeDark(dark: boolean): Promise<void> {
  const { set } = usePreferences.getState();
  await set("themeDark", dark);
  await set("themeAutoMode", false);
}

export function ThemeProvider({ children }: { children: ReactNode }) {
  const hydrated = usePreferences((s) => s.hydrated);
  // Anything but an explicit "light" counts as dark, a missing answer too.
  const systemDark = useColorScheme() !== "light";
  const [choice, setChoice] = useState<Choice>({ dark: true, autoMode: false });
  const openings = usePreferences((s) => s.openings);
  const [taken, setTaken] = useState<number | null>(null);
  const initialised = taken !== null;

  // The stored choice is taken once for each opening: a restored backup shows at the next one.
  if (hydrated && taken !== openings) {
    // Set while rendering, so React renders again before the children see the old choice; `taken`
    // then equals `openings`, which ends the repetition.
    setTaken(openings);
    setChoice(storedChoice());
  }

  const { autoMode } = choice;
  const dark = autoMode ? systemDark : choice.dark;

  const theme = useMemo<Theme>(() => {
    const setDark = (value: boolean) => {
      setChoice({ dark: value, autoMode: false });
      void storeDark(value);
    };
    return {
      t: dark ? VAULT_DARK : VAULT_LIGHT,
      dark,
      autoMode,
      setDark,
      setAutoMode(value) {
        // Keeps the shade on screen as the fixed one, so switching the mode off changes nothing
        // visible.
        setChoice({ dark, autoMode: value });
        void usePreferences.getState().set("themeAutoMode", value);
      },
      toggle: () => setDark(!dark),
    };
  }, [dark, autoMode]);

  useEffect(() => {
    const { bg, text } = theme.t;
    applyPageTheme({ dark, background: bg, focus: text });
  }, [dark, theme.t]);

  useEffect(() => {
    // Waits for the stored choice: the initial dark would otherwise replace the remembered
    // palette.
    if (initialised) rememberPalette(autoMode ? "auto" : dark ? "dark" : "light");
  }, [initialised, autoMode, dark]);

  return <ThemeContext value={theme}>{children}</ThemeContext>;
}
