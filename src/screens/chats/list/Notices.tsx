import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { ActivityIndicator, Linking, Pressable, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { useIsShown } from "@/components/shown";
import { areNotificationsBlocked, requestNotificationPermission } from "@/notifications/push";
import { appState } from "@/platform/appState";
import { useIdentity } from "@/store/identity";
import { type ThemePalette, useTheme } from "@/theme";

/** What stands between the user and new messages, above the list. */
export function Notices() {
  const { t } = useTheme();
  return (
    <>
      <Registering t={t} />
      <NotificationsBlocked t={t} />
      <RegistrationFailed t={t} />
    </>
  );
}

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

function useNotificationsBlocked() {
  const [isBlocked, setBlocked] = useState(false);
  const isShown = useIsShown();
  useEffect(() => {
    if (!isShown) return;
    let isWanted = true;
    const check = () =>
      areNotificationsBlocked().then(
        (blocked) => isWanted && setBlocked(blocked),
        () => {},
      );
    void check();
    const stop = appState.onChange((status) => {
      if (status === "active") void check();
    });
    return () => {
      isWanted = false;
      stop();
    };
  }, [isShown]);
  return { isBlocked, setBlocked };
}

function NotificationsBlocked({ t }: { t: ThemePalette }) {
  const { t: translate } = useTranslation();
  const { isBlocked, setBlocked } = useNotificationsBlocked();
  if (!isBlocked) return null;
  const enable = async () => {
    const isAllowed = await requestNotificationPermission();
    try {
      if (!isAllowed) return await Linking.openSettings();
    } catch {} // browsers have no such page, and this couldn't do anything there
    setBlocked(false);
  };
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

const MINUTE_MS = 60_000;

function RegistrationFailed({ t }: { t: ThemePalette }) {
  const { t: translate } = useTranslation();
  const hasFailed = useIdentity((s) => s.publishStatus === "failed");
  const retryAfterMs = useIdentity((s) => s.publishRetryAfterMs);
  const error = useIdentity((s) => s.publishError);
  if (!hasFailed) return null;
  const minutes = Math.max(1, Math.ceil((retryAfterMs ?? 0) / MINUTE_MS));
  return (
    <View
      role="alert"
      style={[styles.failure, { backgroundColor: `${t.danger}1a`, borderColor: t.danger }]}
    >
      <AppText t={t} kind="secondary" color={t.text}>
        {retryAfterMs === null
          ? translate("home.registrationFailed")
          : translate("home.registrationRateLimited", { minutes })}
      </AppText>
      {retryAfterMs === null && error ? (
        <AppText t={t} kind="mono" color={t.textDim} numberOfLines={3} style={styles.reason}>
          {error}
        </AppText>
      ) : null}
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
  reason: { fontSize: 12, lineHeight: 17 },
  retry: {
    alignSelf: "flex-start",
    minHeight: 40,
    justifyContent: "center",
    paddingHorizontal: 18,
    borderRadius: 10,
  },
});
