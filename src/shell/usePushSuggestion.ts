import { useEffect } from "react";
import { useTranslation } from "react-i18next";
import { maybeSuggestUnifiedPush } from "@/notifications/unifiedPushChoice";
import { useIdentity } from "@/store/identity";
import { usePreferences } from "@/store/preferences";

const DELAY_MS = 6_000;

/** Once the user has arrived: how messages could reach the closed app, where nothing else does it. */
export function usePushSuggestion(isFirstRunOver: boolean): void {
  const { t: translate } = useTranslation();
  const isReady = useIdentity((s) => s.identity !== null && s.status === "ready");
  const isDuress = usePreferences((s) => s.duressActive);
  useEffect(() => {
    if (!isReady || !isFirstRunOver || isDuress) return;
    const timer = setTimeout(() => void maybeSuggestUnifiedPush(translate, false), DELAY_MS);
    return () => clearTimeout(timer);
  }, [isReady, isFirstRunOver, isDuress, translate]);
}
