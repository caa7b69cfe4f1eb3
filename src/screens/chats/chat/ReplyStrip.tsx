/*
 * Draws a strip with one line of the message being answered and a button to cancel; it holds no
 * state, so it stays until the caller stops drawing it.
 */
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { useClosing } from "@/components/closings";
import { Icon } from "@/components/Icon";
import { IconButton } from "@/components/IconButton";
import type { ThemePalette } from "@/theme";
import type { Message } from "@/types/message";
import { quotedText } from "../bubble/quotedText";

interface ReplyStripProps {
  t: ThemePalette;
  message: Message;
  /**
   * Runs when the X is pressed. Nothing is hidden here, so the caller has to drop the message
   * itself.
   */
  onClose: () => void;
}

/** What the next text answers. */
export function ReplyStrip({ t, message, onClose }: ReplyStripProps) {
  const { t: translate } = useTranslation();
  useClosing();
  // The text is cut to one line and takes all the width that the icon and the button leave, which
  // keeps the X at the end however short the quote is.
  return (
    <View style={[styles.reply, { borderLeftColor: t.accent, backgroundColor: t.surface }]}>
      <Icon name="Reply" size={16} color={t.accent} />
      <AppText t={t} kind="secondary" numberOfLines={1} style={styles.grow}>
        {quotedText(message, translate)}
      </AppText>
      <IconButton t={t} icon="X" label={translate("common.cancel")} onPress={onClose} />
    </View>
  );
}

const styles = StyleSheet.create({
  reply: {
    flexDirection: "row",
    alignItems: "center",
    gap: 10,
    marginHorizontal: 12,
    marginTop: 8,
    paddingLeft: 12,
    borderLeftWidth: 3,
    borderRadius: 8,
  },
  grow: { flex: 1 },
});
