import { useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { StyleSheet, Text, TextInput, View } from "react-native";
import { IconButton } from "@/components/IconButton";
import type { Identity } from "@/crypto/identity";
import { useTheme } from "@/theme";
import { contactFor, sendText } from "./sendText";

interface ComposerProps {
  identity: Identity;
  to: string;
  onWriting: () => void;
}

export function Composer({ identity, to, onWriting }: ComposerProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const field = useRef<TextInput>(null);
  const [text, setText] = useState("");
  const [isLookingUp, setIsLookingUp] = useState(false);
  const [problem, setProblem] = useState<string | null>(null);

  const canSend = to !== "" && text.trim() !== "" && !isLookingUp;
  const send = async () => {
    if (!canSend) return;
    field.current?.focus();
    setProblem(null);
    setIsLookingUp(true);
    try {
      const contact = await contactFor(to).finally(() => setIsLookingUp(false));
      setText((now) => (now === text ? "" : now));
      await sendText(identity, contact, text);
    } catch (error) {
      setText((now) => now || text);
      setProblem(error instanceof Error ? explain(error.message) : translate("chat.sendError"));
    }
  };
  const explain = (reason: string) =>
    reason === "zero_trust_blocked" ? translate("chat.zeroTrustBlock") : reason;
  const write = (written: string) => {
    setText(written);
    onWriting();
  };

  return (
    <View style={styles.composer}>
      {problem ? (
        <Text role="alert" style={[styles.problem, { color: t.danger, fontFamily: t.font }]}>
          {problem}
        </Text>
      ) : null}
      <View style={styles.line}>
        <TextInput
          ref={field}
          aria-label={translate("chat.messagePlaceholder")}
          placeholder={translate("chat.messagePlaceholder")}
          placeholderTextColor={t.textDim}
          value={text}
          onChangeText={write}
          onSubmitEditing={() => void send()}
          blurOnSubmit={false}
          returnKeyType="send"
          style={[
            styles.field,
            {
              color: t.text,
              backgroundColor: t.surface,
              borderColor: t.borderStrong,
              borderRadius: t.radiusL,
              fontFamily: t.font,
            },
          ]}
        />
        <IconButton
          t={t}
          icon="Send"
          label={translate("chat.sendAccessibilityLabel")}
          color={t.accent}
          disabled={!canSend}
          onPress={() => void send()}
        />
      </View>
    </View>
  );
}

const styles = StyleSheet.create({
  composer: { gap: 8 },
  problem: { fontSize: 14, lineHeight: 20 },
  line: { flexDirection: "row", alignItems: "center", gap: 4, marginRight: -8 },
  field: { flex: 1, height: 48, paddingHorizontal: 18, borderWidth: 1, fontSize: 16 },
});
