/*
 * Draws a one-line status from the identity and connection stores, and redraws when either value
 * changes.
 */
import { useTranslation } from "react-i18next";
import { AppText } from "@/components/AppText";
import { useConnection } from "@/store/connection";
import { type PublishStatus, useIdentity } from "@/store/identity";
import { useTheme } from "@/theme";

/**
 * Registration outranks the connection: "failed" while offline still gives the failure text, and
 * "common.offline" is reached only once the status is "published".
 */
function stateKey(publishStatus: PublishStatus, online: boolean): string {
  if (publishStatus === "failed") return "home.registrationFailed";
  if (publishStatus !== "published") return "home.registering";
  return online ? "home.e2eeStatus" : "common.offline";
}

/** A registration that fails is tried again by itself, and by the alert that tells of it. */
export function RelayState() {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const publishStatus = useIdentity((s) => s.publishStatus);
  const online = useConnection((s) => s.online);
  // Only a failure gets the danger colour; being offline stays dim.
  const color = publishStatus === "failed" ? t.danger : t.textDim;
  return (
    <AppText t={t} kind="label" role="status" color={color}>
      {translate(stateKey(publishStatus, online))}
    </AppText>
  );
}
