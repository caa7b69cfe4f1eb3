/*
 * A field and a button for banning somebody by a typed ID. What is typed gets normalized each time
 * it is needed, so the check that enables the button and the ID handed to onBan follow the same
 * rule. The parent decides who may be banned and does the banning.
 */
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { GhostButton } from "@/components/GhostButton";
import { TextField } from "@/components/TextField";
import { useWriting } from "@/components/useWriting";
import { normalizeOrvelId } from "@/crypto/orvelId";
import { ORVEL_ID_RE } from "@/net/relay";

interface BanByIdProps extends Pick<Parameters<typeof GhostButton>[0], "t"> {
  busy: boolean;
  /** Not the owner, nor somebody who is banned already. */
  canBan: (orvelId: string) => boolean;
  /** Asks first. */
  onBan: (orvelId: string) => void;
}

/** For somebody whose posts the owner can't read. */
export function BanById({ t, busy, canBan, onBan }: BanByIdProps) {
  const { t: translate } = useTranslation();
  const typed = useWriting();
  // A function rather than a value: it reads the field at the moment of the call, so a press never
  // passes on an ID from an earlier render.
  const orvelId = () => normalizeOrvelId(typed.current());
  return (
    <View style={styles.form}>
      <TextField
        t={t}
        keyboard="id"
        placeholder={translate("channelInfo.banIdPlaceholder")}
        {...typed.field}
      />
      <GhostButton
        t={t}
        label={translate("channelInfo.banById")}
        disabled={() => !ORVEL_ID_RE.test(orvelId()) || !canBan(orvelId())}
        busy={busy}
        onPress={() => onBan(orvelId())}
      />
    </View>
  );
}

const styles = StyleSheet.create({ form: { gap: 8, padding: 16 } });
