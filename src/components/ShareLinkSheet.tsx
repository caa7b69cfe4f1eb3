/*
 * Shows a link in a `FloatingMenu`, over one item that copies it and one that shares it. A tap on
 * the link does the same as the copy item, and both go through one `useCopy`, so either changes
 * the icon and the spoken label beside the link. Sharing sends a longer message, built from the
 * link and the optional texts around it.
 */
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet } from "react-native";
import { shareText } from "@/platform/share/shareText";
import { useTheme } from "@/theme";
import { AppText } from "./AppText";
import { FloatingMenu } from "./FloatingMenu";
import { Icon } from "./Icon";
import { useCopy } from "./useCopy";

interface ShareLinkSheetProps {
  visible: boolean;
  onClose: () => void;
  link: string;
  title?: string;
  /** Is sent ahead of the link. */
  shareMessage?: string;
  /** Is sent behind it: what to do where the link doesn't open the app. */
  ifNotOpened?: string;
}

const COPIED_SHOWN_MS = 1500;

/** Shows one link, which can be copied or handed to another app. */
export function ShareLinkSheet({
  visible,
  onClose,
  link,
  title,
  shareMessage,
  ifNotOpened,
}: ShareLinkSheetProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { copied, copy } = useCopy(COPIED_SHOWN_MS);
  const message = [shareMessage, link, ifNotOpened].filter(Boolean).join("\n");
  return (
    <FloatingMenu
      t={t}
      visible={visible}
      onClose={onClose}
      title={title ?? translate("shareLink.title")}
      topContent={
        <Pressable
          role="button"
          aria-label={translate(copied ? "addContact.copiedA11y" : "addContact.copyLinkA11y")}
          onPress={() => copy(link)}
          style={({ pressed }) => [
            styles.link,
            { backgroundColor: t.surface2, borderRadius: t.radiusS },
            pressed && styles.pressed,
          ]}
        >
          <AppText t={t} kind="mono" numberOfLines={2} style={styles.text}>
            {link}
          </AppText>
          <Icon name={copied ? "Check" : "Copy"} size={20} color={copied ? t.accent : t.textDim} />
        </Pressable>
      }
      items={[
        {
          key: "copy",
          icon: <Icon name="Copy" color={t.text} />,
          label: translate("shareLink.copy"),
          // Copies the bare link, without the texts around it, so that it can be pasted where a
          // link is expected.
          onPress: () => copy(link),
        },
        {
          key: "share",
          icon: <Icon name="Send" color={t.text} />,
          label: translate("shareLink.shareVia"),
          // The message already has the link in it; `url` hands it over on its own as well.
          // Nothing here waits for the outcome.
          onPress: () => void shareText({ message, url: link }),
        },
      ]}
    />
  );
}

/**
 * `flex` with a `minWidth` of 0 lets a long link shrink and be cut after its two lines, rather
 * than push the icon out.
 */
const styles = StyleSheet.create({
  link: { flexDirection: "row", alignItems: "center", gap: 12, margin: 16, padding: 12 },
  pressed: { opacity: 0.75 },
  text: { flex: 1, minWidth: 0 },
});
