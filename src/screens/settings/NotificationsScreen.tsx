/*
 * Binds the notification toggles to the stored preferences, with one master switch above the rest.
 * Each change goes straight to the store, whose new value comes back through usePreferences; the
 * screen keeps no copy of its own. The keyword and muted sections get the master's state as well.
 */
import { useEffect } from "react";
import { useTranslation } from "react-i18next";
import { Section } from "@/components/Section";
import { Toggle } from "@/components/Toggle";
import { syncAppBadge } from "@/notifications/push";
import { usePreferences } from "@/store/preferences";
import { useTheme } from "@/theme";
import { KeywordSection } from "./notifications/KeywordSection";
import { MutedSection } from "./notifications/MutedSection";
import { SettingsPage } from "./SettingsPage";

/** What the phone tells of while the app isn't on screen. */
export function NotificationsScreen({ onBack }: { onBack: () => void }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { hydrated, hydrate, set, ...preferences } = usePreferences();
  const { notifMaster, notifPreview, notifSound, notifBadge, notifSummary } = preferences;
  // The master only disables the other rows. Their stored values stay untouched, so turning it on
  // again brings back the earlier choices.
  const isOff = !notifMaster;
  // Asks for the stored preferences if they aren't loaded yet; once hydrated is true the effect
  // does nothing.
  useEffect(() => {
    if (!hydrated) void hydrate();
  }, [hydrated, hydrate]);

  // A choice made here also counts as the answer to the question about previews. The mark is
  // written second, so if storing the choice fails, the question isn't marked as asked.
  const showContent = async (isOn: boolean) => {
    await set("notifPreview", isOn);
    await set("notifPreviewAsked", true);
  };
  // The badge lives outside this screen, so the stored preference alone wouldn't change it; the
  // sync is asked for in the same press.
  const showBadge = (isOn: boolean) => {
    void set("notifBadge", isOn);
    void syncAppBadge();
  };
  return (
    <SettingsPage title={translate("notifications.title")} onBack={onBack}>
      <Section t={t} label={translate("notifications.generalSection")}>
        <Toggle
          t={t}
          label={translate("notifications.notifLabel")}
          sub={translate("notifications.masterSub")}
          value={notifMaster}
          onChange={(isOn) => void set("notifMaster", isOn)}
        />
        <Toggle
          t={t}
          disabled={isOff}
          label={translate("notifications.showContent")}
          sub={translate("notifications.showContentSub")}
          value={notifPreview}
          onChange={(isOn) => void showContent(isOn)}
        />
        <Toggle
          t={t}
          disabled={isOff}
          label={translate("notifications.sound")}
          value={notifSound}
          onChange={(isOn) => void set("notifSound", isOn)}
        />
        <Toggle
          t={t}
          noBorder
          disabled={isOff}
          label={translate("notifications.badge")}
          sub={translate("notifications.badgeSub")}
          value={notifBadge}
          onChange={showBadge}
        />
      </Section>
      <KeywordSection disabled={isOff} />
      <Section t={t} label={translate("notifications.dailySummary")}>
        <Toggle
          t={t}
          noBorder
          disabled={isOff}
          label={translate("notifications.localSummary")}
          sub={translate("notifications.localSummarySub")}
          value={notifSummary}
          onChange={(isOn) => void set("notifSummary", isOn)}
        />
      </Section>
      <MutedSection disabled={isOff} />
    </SettingsPage>
  );
}
