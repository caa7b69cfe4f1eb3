/*
 * Offers a card that asks about message previews in notifications and keeps the answer in the
 * preferences. The decision is a pure function over plain facts; a hook feeds it from the identity
 * and preference stores. The same hook serves the ranking in Notices and the card itself, so the
 * two agree. Either answer makes the hook false, which takes the card away, and a small store
 * tells the surroundings whether it stands.
 */
import { useLayoutEffect } from "react";
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { create } from "zustand";
import { AppText } from "@/components/AppText";
import { GhostButton } from "@/components/GhostButton";
import { PrimaryButton } from "@/components/PrimaryButton";
import { isDisguiseActive } from "@/runtime/services";
import { useIdentity } from "@/store/identity";
import { usePreferences } from "@/store/preferences";
import { useTheme } from "@/theme";

interface Facts {
  hydrated: boolean;
  published: boolean;
  asked: boolean;
  preview: boolean;
  master: boolean;
  duress: boolean;
  disguise: boolean;
}

/**
 * One failing condition is enough to stay silent: with preview already true nothing is asked, even
 * if asked is still false. Waiting for hydrated keeps values that aren't loaded yet from counting
 * as an answer.
 */
export const shouldAskNotifPreview = (facts: Facts): boolean =>
  facts.hydrated &&
  facts.published &&
  facts.master &&
  !facts.asked &&
  !facts.preview &&
  !facts.duress &&
  !facts.disguise;

export function useAsksForPreview(): boolean {
  const published = useIdentity((s) => s.publishStatus === "published");
  // The selector gives a boolean, so a change of other preferences doesn't render again. The
  // disguise is a plain call, read whenever the selector runs, and not something subscribed to.
  return usePreferences((s) =>
    shouldAskNotifPreview({
      hydrated: s.hydrated,
      published,
      asked: s.notifPreviewAsked,
      preview: s.notifPreview,
      master: s.notifMaster,
      duress: s.duressActive,
      disguise: isDisguiseActive(),
    }),
  );
}

/** What stands below makes room for it on a small phone. */
export const useQuestion = create(() => ({ isShown: false }));

/** Asks once whether notifications may show who wrote, and what. */
export function NotifPreviewPrompt() {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const isShown = useAsksForPreview();
  // A layout effect runs before painting, so what stands below can make room without a visible
  // jump. The cleanup also covers the card being replaced by a more urgent notice.
  useLayoutEffect(() => {
    useQuestion.setState({ isShown });
    return () => useQuestion.setState({ isShown: false });
  }, [isShown]);
  if (!isShown) return null;
  const { set } = usePreferences.getState();
  // The choice is written before the mark that the question was answered. If the first write
  // rejects, the second doesn't run.
  const show = async () => {
    await set("notifPreview", true);
    await set("notifPreviewAsked", true);
  };
  return (
    <View style={[styles.card, { backgroundColor: t.surface, borderColor: t.border }]}>
      <AppText t={t} kind="heading">
        {translate("notifications.askTitle")}
      </AppText>
      <AppText t={t} kind="secondary">
        {translate("notifications.askBody")}
      </AppText>
      <PrimaryButton t={t} label={translate("notifications.askShow")} onPress={() => void show()} />
      <GhostButton
        t={t}
        label={translate("notifications.askHide")}
        onPress={() => void set("notifPreviewAsked", true)}
      />
      <AppText t={t} kind="caption" style={styles.foot}>
        {translate("notifications.askFoot")}
      </AppText>
    </View>
  );
}

const styles = StyleSheet.create({
  card: {
    gap: 12,
    marginHorizontal: 16,
    marginBottom: 12,
    padding: 16,
    borderWidth: 1,
    borderRadius: 14,
  },
  foot: { textAlign: "center" },
});
