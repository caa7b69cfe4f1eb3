/*
 * Mounts the root of the app. `boot` is started once and its result kept as state; nothing is
 * drawn until the window is open and protected, the fonts are settled and that state is there.
 * Then the providers are built around the gallery, the shell or a start problem, depending on
 * `DevGallery` and on whether the state is usable. The splash screen covers the empty renders and
 * goes when `PhoneFrame` mounts.
 */
import { useFonts } from "expo-font";
import * as SplashScreen from "expo-splash-screen";
import { Suspense, useEffect, useState } from "react";
import { StyleSheet, View } from "react-native";
import { GestureHandlerRootView } from "react-native-gesture-handler";
import { SafeAreaProvider, SafeAreaView } from "react-native-safe-area-context";
import { KeyboardRoomProvider } from "@/components/AboveKeyboard";
import { AlertHost } from "@/components/AlertHost";
import { ErrorBoundary } from "@/components/ErrorBoundary";
import { WhiteGround } from "@/components/WhiteGround";
import { endDragsWithoutClick } from "@/platform/mouseDrag";
import { pressWithSpaceKey } from "@/platform/spaceKey";
import { DevGallery } from "@/screens/gallery/devGallery";
import { StartProblem } from "@/screens/shell/StartProblem";
import { takeLinkOfWindow } from "@/shell/links";
import { Shell } from "@/shell/Shell";
import { useOpenWindow } from "@/shell/useOpenWindow";
import { useProtectedWindow } from "@/shell/useProtectedWindow";
import { boot, type StartState } from "@/start/boot";
import type { StorageState } from "@/start/startApp";
import { fontAssets, ThemeProvider, useTheme } from "@/theme";
import { logger } from "@/utils/logger";

const PHONE_WIDTH = 480;

void SplashScreen.preventAutoHideAsync(); // it would end with the first view, which is empty

export function App() {
  const [fontsLoaded, fontError] = useFonts(fontAssets);
  const [state, setState] = useState<StartState | null>(null);
  const isOpen = useOpenWindow();
  const isProtected = useProtectedWindow(isOpen);
  // Doesn't wait for the window: `boot` runs during the empty renders too, so its state may be
  // there before `isOpen` is true.
  useEffect(() => {
    pressWithSpaceKey();
    endDragsWithoutClick();
    void boot().then(setState);
  }, []);
  // A boolean, so that the effect runs again only when usability changes, not with every new
  // state. After a start problem the link isn't taken.
  const hasStarted = isOpen && isUsable(state);
  useEffect(() => {
    if (hasStarted) takeLinkOfWindow();
  }, [hasStarted]);

  const fontsSettled = fontsLoaded || fontError !== null; // the system's letters do too
  // Has to stay below the hooks, which must run in the same order on every render.
  if (!isOpen || !isProtected || !fontsSettled || !state) return null;
  return (
    <GestureHandlerRootView style={styles.all}>
      <SafeAreaProvider>
        <ThemeProvider>
          <KeyboardRoomProvider>
            <PhoneFrame>
              <ErrorBoundary onError={(error) => logger.error("uncaught error", error)}>
                <Suspense fallback={null}>
                  {DevGallery ? <DevGallery /> : <Start state={state} />}
                </Suspense>
                <WhiteGround />
                <AlertHost />
              </ErrorBoundary>
            </PhoneFrame>
          </KeyboardRoomProvider>
        </ThemeProvider>
      </SafeAreaProvider>
    </GestureHandlerRootView>
  );
}

/**
 * As a type guard it lets `Start` pass the state to `Shell` as storage. Null, before `boot` has
 * ended, isn't usable.
 */
const isUsable = (state: StartState | null): state is StorageState =>
  state === "ready" || state === "locked";

const Start = ({ state }: { state: StartState }) =>
  isUsable(state) ? <Shell storage={state} /> : <StartProblem state={state} />;

/** On a wide window the app stands in a column of a phone's width. */
function PhoneFrame({ children }: { children: React.ReactNode }) {
  const { t } = useTheme();
  // An effect of the frame and not of `App`, whose own effects already run while it still renders
  // null.
  useEffect(SplashScreen.hide, []);
  return (
    <View style={[styles.desk, { backgroundColor: t.bg }]}>
      <SafeAreaView edges={["top", "left", "right"]} style={styles.phone}>
        {children}
      </SafeAreaView>
    </View>
  );
}

const styles = StyleSheet.create({
  all: { flex: 1 },
  desk: { flex: 1, alignItems: "center" },
  phone: { flex: 1, width: "100%", maxWidth: PHONE_WIDTH },
});
