/*
 * Holds the text being written to one contact and sends it by button or Enter key. The field is
 * emptied before the sending starts, so the user can go on writing, and a failure puts the text
 * back and shows its reason under the field. Text and problem are the only state, and the next
 * keystroke clears the problem.
 */
import { useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import type { TextInput } from "react-native";
import { IconButton } from "@/components/IconButton";
import { TextField } from "@/components/TextField";
import type { Identity } from "@/crypto/identity";
import { useTheme } from "@/theme";
import type { Contact } from "@/types/contact";
import { sendText } from "./sendText";

export function Composer({ identity, contact }: { identity: Identity; contact: Contact }) {
  const { t } = useTheme();
  // Renamed because t is the theme's palette here.
  const { t: translate } = useTranslation();
  const field = useRef<TextInput>(null);
  const [text, setText] = useState("");
  const [problem, setProblem] = useState<string | null>(null);

  // Text of blanks or line breaks alone doesn't count, but what is sent isn't trimmed: " hi " goes
  // out with its blanks.
  const canSend = text.trim() !== "";
  const send = async () => {
    if (!canSend) return;
    // Pressing the button can take the focus from the field, so it is given back before anything
    // is awaited.
    field.current?.focus();
    setProblem(null);
    // Only the state is emptied; the text of this call still holds what was written, for sendText
    // and for the catch below.
    setText("");
    try {
      await sendText(identity, contact, text);
    } catch (error) {
      // Puts the text back only into an empty field. If "Hello" fails after "Hi" was begun, "Hi"
      // stays.
      setText((now) => now || text);
      setProblem(error instanceof Error ? explain(error.message) : translate("chat.sendError"));
    }
  };
  // The one known code gets a translated sentence; the message of another error is shown as it is.
  const explain = (reason: string) =>
    reason === "zero_trust_blocked" ? translate("chat.zeroTrustBlock") : reason;
  const write = (written: string) => {
    setText(written);
    setProblem(null);
  };

  return (
    <TextField
      t={t}
      ref={field}
      multiline
      enterKeyHint="send"
      placeholder={translate("chat.messagePlaceholder")}
      value={text}
      onChange={write}
      onSubmit={() => void send()}
      error={problem}
      trailing={
        <IconButton
          t={t}
          icon="Send"
          label={translate("chat.sendAccessibilityLabel")}
          color={t.accent}
          disabled={!canSend}
          onPress={() => void send()}
        />
      }
    />
  );
}
