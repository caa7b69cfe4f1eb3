import { useFonts } from "expo-font";
import * as SplashScreen from "expo-splash-screen";
import { Suspense, useEffect, useState } from "react";
import { StyleSheet, View } from "react-native";
import { GestureHandlerRootView } from "react-native-gesture-handler";
import { SafeAreaProvider, SafeAreaView } from "react-native-safe-area-context";
import { AlertHost } from "@/components/AlertHost";
import { ErrorBoundary } from "@/components/ErrorBoundary";
import { endDragsWithoutClick } from "@/platform/mouseDrag";
import { pressWithSpaceKey } from "@/platform/spaceKey";
import { DevGallery } from "@/screens/gallery/devGallery";
import { StartProblem } from "@/screens/shell/StartProblem";
import { Shell } from "@/shell/Shell";
import { boot, type StartState } from "@/start/boot";
import { fontAssets, ThemeProvider, useTheme } from "@/theme";
import { logger } from "@/utils/logger";

const PHONE_WIDTH = 480;

void SplashScreen.preventAutoHideAsync(); // it would end with the first view, which is empty

export function App() {
  const [fontsLoaded, fontError] = useFonts(fontAssets);
  const [state, setState] = useState<StartState | null>(null);
  useEffect(() => {
    pressWithSpaceKey();
    endDragsWithoutClick();
    void boot().then(setState);
  }, []);

  const fontsSettled = fontsLoaded || fontError !== null; // the system's letters do too
  if (!fontsSettled || !state) return null;
  return (
    <GestureHandlerRootView style={styles.all}>
      <SafeAreaProvider>
        <ThemeProvider>
          <PhoneFrame>
            <ErrorBoundary onError={(error) => logger.error("uncaught error", error)}>
              <Suspense fallback={null}>
                {DevGallery ? <DevGallery /> : <Start state={state} />}
              </Suspense>
              <AlertHost />
            </ErrorBoundary>
          </PhoneFrame>
        </ThemeProvider>
      </SafeAreaProvider>
    </GestureHandlerRootView>
  );
}

const Start = ({ state }: { state: StartState }) =>
  state === "ready" || state === "locked" ? (
    <Shell storage={state} />
  ) : (
    <StartProblem state={state} />
  );

/** On a wide window the app stands in a column of a phone's width. */
function PhoneFrame({ children }: { children: React.ReactNode }) {
  const { t } = useTheme();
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
