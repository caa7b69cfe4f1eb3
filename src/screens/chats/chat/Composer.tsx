import { useRef } from "react";
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, type TextInput, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import { IconButton } from "@/components/IconButton";
import { TextField } from "@/components/TextField";
import { themedAlert } from "@/components/themedAlert";
import { sendText } from "@/socket/sendText";
import { SoundFX } from "@/sound/soundFX";
import { useConnection } from "@/store/connection";
import { zeroTrustBlocks } from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import { type ThemePalette, useTheme } from "@/theme";
import type { Contact } from "@/types/contact";
import type { Message } from "@/types/message";
import { useDraft } from "./useDraft";

interface ComposerProps {
  contact: Contact;
  replyTo: Message | null;
  onReplyEnd: () => void;
  onSent: () => void;
}

export function Composer({ contact, replyTo, onReplyEnd, onSent }: ComposerProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const online = useConnection((s) => s.online);
  const field = useRef<TextInput>(null);
  const { text, write, clear } = useDraft(contact.orvelId);
  const hasText = text.trim() !== "";

  const send = async () => {
    const { identity } = useIdentity.getState();
    const written = text.trim();
    if (!identity || !written) return;
    if (zeroTrustBlocks(contact.orvelId)) return themedAlert(translate("chat.zeroTrustBlock"));
    field.current?.focus();
    const giveBack = clear();
    onReplyEnd();
    onSent();
    try {
      await sendText({ identity, contact, text: written, replyToId: replyTo?.id });
      void SoundFX.msgSent();
    } catch (error) {
      giveBack(written);
      themedAlert(translate("chat.sendError"), error instanceof Error ? error.message : undefined);
    }
  };

  return (
    <View>
      {replyTo ? <ReplyStrip t={t} message={replyTo} onClose={onReplyEnd} /> : null}
      <View style={styles.line}>
        <TextField
          t={t}
          ref={field}
          multiline
          enterKeyHint="send"
          aria-label="Campo de mensaje"
          placeholder={translate(
            online ? "chat.messagePlaceholder" : "chat.messageOfflinePlaceholder",
          )}
          value={text}
          onChange={write}
          onSubmit={() => void send()}
          style={styles.field}
        />
        <Pressable
          testID="send-button"
          role="button"
          aria-label={translate("chat.sendAccessibilityLabel")}
          aria-disabled={!hasText}
          disabled={!hasText}
          onPress={() => void send()}
          style={({ pressed }) => [
            styles.send,
            { backgroundColor: hasText && online ? t.accent : t.surface3 },
            pressed && styles.pressed,
          ]}
        >
          <Icon name="Send" size={20} color={hasText && online ? t.accentInk : t.textDim} />
        </Pressable>
      </View>
    </View>
  );
}

interface ReplyStripProps {
  t: ThemePalette;
  message: Message;
  onClose: () => void;
}

const MEDIA_KEYS: Record<string, string> = {
  image: "attachSheet.image",
  video: "attachSheet.video",
};

function ReplyStrip({ t, message, onClose }: ReplyStripProps) {
  const { t: translate } = useTranslation();
  const { deleted, body, type = "" } = message;
  const key = MEDIA_KEYS[type];
  const media = key ? `${type === "image" ? "📷" : "📹"} ${translate(key)}` : "…";
  return (
    <View style={[styles.reply, { borderLeftColor: t.accent, backgroundColor: t.surface }]}>
      <Icon name="Reply" size={16} color={t.accent} />
      <AppText t={t} kind="secondary" numberOfLines={1} style={styles.grow}>
        {deleted ? translate("chat.deletedMessage") : body.slice(0, 300) || media}
      </AppText>
      <IconButton t={t} icon="X" label={translate("common.cancel")} onPress={onClose} />
    </View>
  );
}

const styles = StyleSheet.create({
  line: {
    flexDirection: "row",
    alignItems: "flex-end",
    gap: 8,
    paddingHorizontal: 12,
    paddingTop: 8,
  },
  field: { flex: 1 },
  send: { width: 48, height: 48, alignItems: "center", justifyContent: "center", borderRadius: 24 },
  pressed: { opacity: 0.8 },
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
