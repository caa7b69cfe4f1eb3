/*
 * Decides what the whole app shows. State from the stores and hooks goes into chooseFullScreen,
 * which gives the name of one full screen, or null for the user's own place in the app. A screen
 * that isn't a cover is drawn instead of Places, a cover lies over it in a CoverWindow, and a call
 * gets its CallWindow. The bar of a call is put beside the topmost content. Hooks for links,
 * notifications, the back key and the like also run from here and depend on the same result.
 */
import { type ReactNode, useState } from "react";
import { useTranslation } from "react-i18next";
import { ActivityIndicator, StyleSheet, View } from "react-native";
import { BelowWindows } from "@/components/BelowWindows";
import { useClosing } from "@/components/closings";
import { Icon } from "@/components/Icon";
import { ShownContext } from "@/components/shown";
import { backKey } from "@/platform/backKey";
import { BAR_ROOM } from "@/screens/calls/FloatingBar";
import { OnboardingScreen } from "@/screens/identity/onboarding/OnboardingScreen";
import { LockScreen } from "@/screens/lock/LockScreen";
import { TrimHost } from "@/screens/media/trim/TrimPage";
import { BackupScreen } from "@/screens/settings/BackupScreen";
import { NetworkErrorScreen } from "@/screens/shell/NetworkErrorScreen";
import { Notice } from "@/screens/shell/Notice";
import { PrivacyCover } from "@/screens/shell/PrivacyCover";
import { StorageLockedScreen } from "@/screens/shell/StorageLockedScreen";
import { UpdateRequiredScreen } from "@/screens/shell/UpdateRequiredScreen";
import { WipingScreen } from "@/screens/shell/WipingScreen";
import { connectIfPossible, syncNow } from "@/socket/client";
import { isUpdateRequired, useAppVersion } from "@/store/appVersion";
import { useIdentity } from "@/store/identity";
import { usePreferences } from "@/store/preferences";
import { useTheme } from "@/theme";
import { CallBar } from "./CallBar";
import { CallWindow } from "./CallWindow";
import { CoverWindow } from "./CoverWindow";
import {
  type CallScreenName,
  chooseCallBar,
  chooseCallScreen,
  hasCall,
  isCallScreen,
  useCalls,
} from "./callScreens";
import { chooseFullScreen, type FullScreen, isCover } from "./fullScreen";
import { useIncomingLinks } from "./links";
import { startOver } from "./lockedStorage";
import { goHome } from "./navigation";
import { Places } from "./Places";
import { useAwaitedPhoto } from "./useAwaitedPhoto";
import { useBackKey } from "./useBackKey";
import { useLock } from "./useLock";
import { useNetworkError } from "./useNetworkError";
import { useNotificationTaps } from "./useNotificationTaps";
import { useOnboarding } from "./useOnboarding";
import { useOtherApps } from "./useOtherApps";
import { usePrivacy } from "./usePrivacy";
import { usePushSuggestion } from "./usePushSuggestion";
import { useTappedCall } from "./useTappedCall";
import { panic, useWiping } from "./wiping";

/** Everything that is on screen: one state that takes all of it, or the user's place in the app. */
export function Shell({ storage }: { storage: "ready" | "locked" }) {
  const { t } = useTheme();
  // The prop gives only the first value. Afterwards unlockStorage alone changes it.
  const [isStorageLocked, setStorageLocked] = useState(storage === "locked");
  const onboarding = useOnboarding();
  const lock = useLock();
  const network = useNetworkError(onboarding.firstRun !== "over");
  const isPrivate = usePrivacy();
  const minVersion = useAppVersion((s) => s.minVersion);
  const identityStatus = useIdentity((s) => s.status);
  // As a boolean it redraws the shell when an identity comes or goes, and not when the object is
  // merely replaced.
  const hasIdentity = useIdentity((s) => s.identity !== null);
  const prefsHydrated = usePreferences((s) => s.hydrated);
  const isDecoy = usePreferences((s) => s.duressActive); // a sheet of before must not be open there
  const isWiping = useWiping();
  const calls = useCalls();

  // The states can hold at the same time, such as a locked app with a network error, but a single
  // name comes back, so the order between them is settled in there.
  const screen = chooseFullScreen({
    isWiping,
    isStorageLocked,
    identityStatus,
    hasIdentity,
    firstRun: onboarding.firstRun,
    prefsHydrated,
    isColdLockDecided: lock.isDecided,
    isPrivate,
    isLocked: lock.isLocked,
    isUpdateRequired: isUpdateRequired({ minVersion }),
    hasNetworkError: network.hasError,
    hasCall: hasCall(calls),
    callScreen: chooseCallScreen(calls),
  });
  // Both ways out of onboarding end here, a new start as well as a restored backup.
  const enter = () => {
    onboarding.finish();
    goHome();
  };
  // By the time the restore page is left there may be an identity. Then onboarding is over;
  // without one the user returns to its first screen.
  const leaveRestoring = () => (hasIdentity ? enter() : onboarding.setRestoring(false));
  // The second argument tells that something other than a call fills the screen. A call's own
  // screen doesn't count.
  const callBar = chooseCallBar(calls, screen !== null && !isCallScreen(screen));
  useClosing(screen !== null);
  useBackKey(screen);
  // The hooks from here on differ in their condition. Links, notification taps and the push
  // suggestion look at the first run alone. A call screen passes for useTappedCall but not for
  // useOtherApps, onboarding the other way round, and useAwaitedPhoto wants nothing in front of
  // the app.
  useIncomingLinks(onboarding.firstRun === "over");
  useNotificationTaps(onboarding.firstRun === "over");
  useTappedCall(screen === null || isCallScreen(screen));
  useOtherApps(screen === null || screen === "onboarding");
  useAwaitedPhoto(screen === null);
  usePushSuggestion(onboarding.firstRun === "over");

  const retryNetwork = () => {
    // Read at the tap, so it is the identity of now and not that of the last render. Without one,
    // the error is still dismissed through goOn, but nothing connects.
    const { identity } = useIdentity.getState();
    network.goOn();
    if (!identity) return;
    // In the decoy state a sync takes the place of connecting, and its failure stays silent.
    if (isDecoy) void syncNow(identity).catch(() => {});
    else connectIfPossible(identity);
  };
  // The locked screen goes away only if startOver resolves to true; after false it stays and can
  // be used again.
  const unlockStorage = async () => setStorageLocked(!(await startOver()));
  // Holds functions, so just the chosen screen is built. Call screens are left out of the type
  // because CallWindow draws them, and any other new name has to get an entry to compile.
  const draw: Record<Exclude<FullScreen, CallScreenName>, () => ReactNode> = {
    wiping: () => <WipingScreen />,
    storageLocked: () => (
      <StorageLockedScreen
        onReset={unlockStorage}
        onRestore={async () => {
          // The identity is looked up after this wait, straight from the store: hasIdentity still
          // belongs to the render in which the button was pressed. The restore page is asked for
          // only where there is no identity.
          await unlockStorage();
          onboarding.setRestoring(useIdentity.getState().identity === null);
        }}
      />
    ),
    loading: () => <Loading />,
    loadFailed: () => <LoadFailed onRetry={onboarding.retry} />,
    onboarding: () =>
      onboarding.isRestoring ? (
        <BackupScreen onBack={leaveRestoring} onRestored={enter} />
      ) : (
        <OnboardingScreen onDone={enter} onRestore={() => onboarding.setRestoring(true)} />
      ),
    privacy: () => <PrivacyCover />,
    lock: () => <LockScreen onUnlock={lock.unlock} onPanic={panic} />,
    updateRequired: () => <UpdateRequiredScreen minVersion={minVersion ?? ""} />,
    networkError: () => <NetworkErrorScreen onRetry={retryNetwork} />,
  };
  // A cover leaves Places mounted beneath it, with its open pages and what was typed there. Any
  // other full screen takes its place and unmounts it, so whether a name counts as a cover decides
  // if that state survives.
  const isCovered = screen !== null && isCover(screen);
  // A call screen that covers the app is left out here, or it would be drawn in two windows.
  const cover = isCovered && !isCallScreen(screen) ? screen : null;
  // Moves the content down by BAR_ROOM while there is a call bar. Under a cover, Places keeps that
  // margin but draws no bar, as the one on the cover is the one to be seen. The name is hidden
  // whenever a full screen shows, for instance over the lock.
  const besideCall = (content: ReactNode, isOnTop: boolean) => (
    <View style={styles.all}>
      <View style={[styles.all, callBar && { marginTop: BAR_ROOM }]}>{content}</View>
      {callBar && isOnTop ? <CallBar kind={callBar} hidesName={screen !== null} /> : null}
    </View>
  );
  return (
    <>
      <BelowWindows>
        {besideCall(
          screen === null || isCovered ? (
            <ShownContext value={!isCovered}>
              <Places key={isDecoy ? "decoy" : "own"} isCovered={isCovered} />
              <TrimHost />
            </ShownContext>
          ) : (
            draw[screen]()
          ),
          cover === null,
        )}
      </BelowWindows>
      {cover ? (
        <CoverWindow ground={t.bg} onBack={backKey.leaveApp}>
          {besideCall(draw[cover](), true)}
        </CoverWindow>
      ) : null}
      {isCallScreen(screen) ? <CallWindow screen={screen} /> : null}
    </>
  );
}

function Loading() {
  const { t } = useTheme();
  return (
    <View style={[styles.loading, { backgroundColor: t.bg }]}>
      <ActivityIndicator color={t.accent} size="large" />
    </View>
  );
}

/** Never offers a new identity: it would take the place of the one that couldn't be read. */
function LoadFailed({ onRetry }: { onRetry: () => Promise<void> }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  return (
    <Notice
      picture={<Icon name="ShieldAlert" size={64} color={t.warn} />}
      title={translate("onboarding.loadFailedTitle")}
      texts={[translate("onboarding.loadFailedDesc")]}
      action={{ label: translate("onboarding.retryBtn"), onPress: () => void onRetry() }}
    />
  );
}

const styles = StyleSheet.create({
  all: { flex: 1, overflow: "hidden" },
  loading: { flex: 1, alignItems: "center", justifyContent: "center" },
});
