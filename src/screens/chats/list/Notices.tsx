/*
 * Chooses one notice for the place above the chats, or lets the children stand there when nothing
 * is pressing. Notice asks a hook for each candidate and returns the first that applies, while the
 * chosen component reads its own details from the stores. Whether notifications are blocked isn't
 * in a store: a hook here asks the system and asks again when the app becomes active. The words of
 * a failed registration also go to Told, which wraps whatever is shown.
 */
import { type ReactNode, useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { ActivityIndicator, Linking, Pressable, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { useIsShown } from "@/components/shown";
import { Told } from "@/components/Told";
import {
  areNotificationsBlocked,
  registerForPush,
  requestNotificationPermission,
} from "@/notifications/push";
import { appState } from "@/platform/appState";
import { withPickingGuard } from "@/platform/pickers/picking";
import {
  useFailureToTell,
  useRegistrationFailure,
} from "@/screens/identity/useRegistrationFailure";
import { useIdentity } from "@/store/identity";
import { type ThemePalette, useTheme } from "@/theme";
import { NotifPreviewPrompt, useAsksForPreview } from "./NotifPreviewPrompt";
import { RestoredNotice, useRestored } from "./RestoredNotice";
import { UpdateBanner, useNewVersion } from "./UpdateBanner";

interface MostUrgentNoticeProps {
  /** What stands there when there is none. */
  children?: ReactNode;
}

/**
 * Of what the user should know, the one thing that can wait least: more would leave the chats no room on
 * a small phone.
 */
export const MostUrgentNotice = (props: MostUrgentNoticeProps) => (
  <Told words={useFailureToTell()}>
    <Notice {...props} />
  </Told>
);

/**
 * The order of the ifs is the ranking. With a failed registration and a new version at once, the
 * failure shows and the version waits until the failure is gone. The hooks all run before the
 * first return because React needs them in the same order at every render.
 */
function Notice({ children }: MostUrgentNoticeProps) {
  const { t } = useTheme();
  const hasFailed = useRegistrationFailure() !== null;
  const isRestored = useRestored() !== null;
  const notifications = useBlockedNotifications();
  const hasUpdate = useNewVersion() !== null;
  const asksForPreview = useAsksForPreview();
  if (hasFailed) return <RegistrationFailed t={t} />;
  if (isRestored) return <RestoredNotice />;
  if (notifications.areBlocked) return <NotificationsBlocked t={t} {...notifications} />;
  if (hasUpdate) return <UpdateBanner />;
  // Compares with false on purpose: null means that the check hasn't answered yet, and asking then
  // could show a question that the blocked notice replaces a moment later.
  if (asksForPreview && notifications.areBlocked === false) return <NotifPreviewPrompt />;
  return (
    <>
      <Registering t={t} />
      {children}
    </>
  );
}

/**
 * Counts "unknown" as under way too, so the strip also stands before the status is settled. It
 * renders nothing once the status is "published" or "failed".
 */
function Registering({ t }: { t: ThemePalette }) {
  const { t: translate } = useTranslation();
  const isRegistering = useIdentity(
    ({ publishStatus }) => publishStatus === "publishing" || publishStatus === "unknown",
  );
  if (!isRegistering) return null;
  return (
    <View role="status" style={styles.strip}>
      <ActivityIndicator size="small" color={t.accent} />
      <AppText t={t} kind="label">
        {translate("home.registering")}
      </AppText>
    </View>
  );
}

/** Ends when the user is back. */
async function visitSettings(): Promise<void> {
  // Opening the page says nothing about the user's return, hence the wait below. If it can't be
  // opened, the error goes to the caller and no listener is added.
  await Linking.openSettings();
  await new Promise<void>((resolve) => {
    // Other states pass by; the first "active" removes the listener and ends the wait.
    const stop = appState.onChange((status) => {
      if (status !== "active") return;
      stop();
      resolve();
    });
  });
}

function useBlockedNotifications() {
  /** Null: not known yet. */
  const [areBlocked, setBlocked] = useState<boolean | null>(null);
  const isShown = useIsShown();
  useEffect(() => {
    // Nothing is checked while the screen is hidden. When it shows again the effect runs anew and
    // with it a fresh check.
    if (!isShown) return;
    // A running check can't be cancelled, so its answer is dropped if it comes after the cleanup.
    let isWanted = true;
    // A check that fails leaves the last known answer as it was.
    const check = () =>
      areNotificationsBlocked().then(
        (blocked) => isWanted && setBlocked(blocked),
        () => {},
      );
    void check();
    // The permission may have been changed in the system settings while the app was away.
    const stop = appState.onChange((status) => {
      if (status === "active") void check();
    });
    return () => {
      isWanted = false;
      stop();
    };
  }, [isShown]);
  // Asks for the permission first and leads to the settings if it isn't given. After a visit there
  // it returns without touching the state, since the listener above checks again on the way back.
  // The await in the return matters: without it a rejection would escape the catch.
  const enable = async () => {
    const isAllowed = await requestNotificationPermission();
    try {
      if (!isAllowed) return await withPickingGuard(visitSettings);
    } catch {} // browsers have no such page, and this couldn't do anything there
    // Reached with the permission given, or when the settings couldn't be opened. Push
    // registration follows in the first case alone.
    setBlocked(false);
    if (isAllowed) void registerForPush();
  };
  return { areBlocked, enable };
}

interface NotificationsBlockedProps {
  t: ThemePalette;
  enable: () => Promise<void>;
}

/**
 * The background is the danger colour with the alpha 1a appended, 26 of 255 or about a tenth, so
 * the palette must give that colour as six hex digits.
 */
function NotificationsBlocked({ t, enable }: NotificationsBlockedProps) {
  const { t: translate } = useTranslation();
  return (
    <Pressable
      role="button"
      onPress={() => void enable()}
      style={[styles.warning, { backgroundColor: `${t.danger}1a`, borderColor: t.danger }]}
    >
      <AppText t={t} kind="secondary" color={t.text} style={styles.grow}>
        {translate("home.notifBlocked")}
      </AppText>
      <AppText t={t} kind="label" color={t.danger}>
        {translate("home.notifEnable")}
      </AppText>
    </Pressable>
  );
}

/**
 * Its button calls retryPublish without arguments, whereas the timed retries of usePublishRetry
 * mark themselves as automatic.
 */
function RegistrationFailed({ t }: { t: ThemePalette }) {
  const { t: translate } = useTranslation();
  const reason = useRegistrationFailure();
  if (!reason) return null;
  return (
    <View
      role="alert"
      style={[styles.failure, { backgroundColor: `${t.danger}1a`, borderColor: t.danger }]}
    >
      <AppText t={t} kind="label" color={t.text}>
        {translate("home.registrationFailed")}
      </AppText>
      <AppText t={t} kind="secondary">
        {reason}
      </AppText>
      <Pressable
        role="button"
        onPress={() => void useIdentity.getState().retryPublish()}
        style={[styles.retry, { backgroundColor: t.danger }]}
      >
        <AppText t={t} kind="label" color="#ffffff">
          {translate("home.retry")}
        </AppText>
      </Pressable>
    </View>
  );
}

const styles = StyleSheet.create({
  strip: {
    flexDirection: "row",
    alignItems: "center",
    gap: 10,
    paddingHorizontal: 16,
    paddingBottom: 10,
  },
  warning: {
    flexDirection: "row",
    alignItems: "center",
    gap: 12,
    marginHorizontal: 16,
    marginBottom: 10,
    padding: 14,
    borderWidth: 1,
    borderRadius: 14,
  },
  grow: { flex: 1 },
  failure: {
    gap: 10,
    marginHorizontal: 16,
    marginBottom: 10,
    padding: 14,
    borderWidth: 1,
    borderRadius: 14,
  },
  retry: {
    alignSelf: "flex-start",
    minHeight: 40,
    justifyContent: "center",
    paddingHorizontal: 18,
    borderRadius: 10,
  },
});
