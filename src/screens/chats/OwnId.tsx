/*
 * Shows the user's own id on a card, with the state of its registration beneath it and a button
 * that copies it. The id comes in as a prop and is handed to the button as its text, while the
 * status line reads the identity and connection stores directly. The button keeps one local flag,
 * which a successful copy turns on and a timer turns off again.
 */
import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { IconButton } from "@/components/IconButton";
import { themedAlert } from "@/components/themedAlert";
import { useConnection } from "@/store/connection";
import { type PublishStatus, useIdentity } from "@/store/identity";
import { useTheme } from "@/theme";
import { copySensitiveText } from "@/utils/clipboard";

/**
 * Counted from the successful copy, not from the press.
 */
const COPIED_SHOWN_MS = 2000;

export function OwnId({ orvelId }: { orvelId: string }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  return (
    <View
      style={[
        styles.card,
        { backgroundColor: t.surface, borderColor: t.border, borderRadius: t.radius },
      ]}
    >
      <View style={styles.texts}>
        <AppText t={t} kind="label">
          {translate("addContact.yourOrvelId")}
        </AppText>
        <AppText t={t} kind="mono" selectable testID="own-id" color={t.accent} style={styles.id}>
          {orvelId}
        </AppText>
        <RelayState />
      </View>
      <CopyButton text={orvelId} />
    </View>
  );
}

function CopyButton({ text }: { text: string }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const [copied, setCopied] = useState(false);
  // The cleanup stops the timer when the button goes away first. Another press while the flag is
  // on sets the same value, so the effect does not run again and the time is not extended.
  useEffect(() => {
    if (!copied) return;
    const timer = setTimeout(() => setCopied(false), COPIED_SHOWN_MS);
    return () => clearTimeout(timer);
  }, [copied]);
  // Both outcomes are handled here, so the press handler can drop the promise. The tick appears
  // only once the copy has succeeded.
  const copy = () =>
    copySensitiveText(text).then(
      () => setCopied(true),
      () => themedAlert(translate("common.error")),
    );
  return (
    <IconButton
      t={t}
      icon={copied ? "Check" : "Copy"}
      label={translate(copied ? "chat.idCopied" : "messageActions.copy")}
      color={copied ? t.accent : t.text}
      onPress={() => void copy()}
    />
  );
}

/**
 * The order matters: registration is judged before the connection. An id that is still unpublished
 * reads as registering even when offline, and being offline shows only after publishing.
 */
function stateKey(publishStatus: PublishStatus, online: boolean): string {
  if (publishStatus === "failed") return "home.registrationFailed";
  if (publishStatus !== "published") return "home.registering";
  return online ? "home.e2eeStatus" : "common.offline";
}

/** A registration that fails is tried again by itself, and by the alert that tells of it. */
function RelayState() {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const publishStatus = useIdentity((s) => s.publishStatus);
  const online = useConnection((s) => s.online);
  const color = publishStatus === "failed" ? t.danger : t.textDim;
  return (
    <AppText t={t} kind="caption" role="status" color={color}>
      {translate(stateKey(publishStatus, online))}
    </AppText>
  );
}

const styles = StyleSheet.create({
  card: {
    flexDirection: "row",
    alignItems: "center",
    gap: 8,
    paddingVertical: 14,
    paddingLeft: 16,
    paddingRight: 6,
    borderWidth: 1,
  },
  texts: { flex: 1, gap: 6 },
  id: { fontSize: 22, lineHeight: 28 },
});
