/*
 * Offers three answers to a contact's request: accept, block or delete. Each button runs its store
 * action through `answer`, which locks all three while one is at work and shows an alert if it
 * fails. A plain notice for blocked contacts is here too and shares the styles.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { StyleSheet, useWindowDimensions, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Button } from "@/components/Button";
import { ButtonRow } from "@/components/ButtonRow";
import { ScrollView } from "@/components/lists";
import { themedAlert } from "@/components/themedAlert";
import { reasonOf } from "@/i18n/reasonOf";
import { useContacts } from "@/store/contacts";
import { useTheme } from "@/theme";
import type { Contact } from "@/types/contact";

interface RequestBarProps {
  contact: Contact;
  onDeleted: () => void;
}

/** The rest is for what the stranger wrote. */
const MOST_OF_WINDOW = 0.45;

/** In the composer's place while somebody only asks to write. */
export function RequestBar({ contact: { orvelId }, onDeleted }: RequestBarProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const [isBusy, setBusy] = useState(false);
  const { height } = useWindowDimensions();
  const { acceptContact, setBlocked, removeContact } = useContacts.getState();
  // Errors end here, so the last line is reached after success and failure alike, and the buttons
  // can be pressed again after a failed try.
  const answer = async (work: () => Promise<unknown>) => {
    setBusy(true);
    try {
      await work();
    } catch (error) {
      themedAlert(translate("common.error"), reasonOf(error));
    }
    setBusy(false);
  };
  // `onDeleted` comes after the removal has succeeded. If `removeContact` rejects, it is skipped
  // and `answer` shows the reason.
  const remove = async () => {
    await removeContact(orvelId);
    onDeleted();
  };
  // The border follows the ink: the ordinary text colour gets the theme's strong border, while
  // another ink, such as `t.danger`, colours the border as well.
  const button = (key: string, work: () => Promise<unknown>, ink = t.text) => (
    <Button
      t={t}
      label={translate(key)}
      ink={ink}
      look={{ borderColor: ink === t.text ? t.borderStrong : ink }}
      disabled={isBusy}
      style={styles.button}
      onPress={() => void answer(work)}
    />
  );
  // In a window 800 high the bar gets at most 360. The prompt scrolls, so a long translation or
  // large type can still be read within that height.
  return (
    <View style={[styles.bar, { maxHeight: height * MOST_OF_WINDOW }]}>
      <ScrollView style={styles.question}>
        <AppText t={t} kind="secondary" style={styles.centred}>
          {translate("chat.requestPrompt")}
        </AppText>
      </ScrollView>
      <ButtonRow>
        {button("chat.requestAccept", () => acceptContact(orvelId))}
        {button("chat.requestBlock", () => setBlocked(orvelId, true))}
        {button("chat.requestDelete", remove, t.danger)}
      </ButtonRow>
    </View>
  );
}

export function BlockedNotice() {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  return (
    <View style={styles.bar}>
      <AppText t={t} kind="secondary" color={t.danger} style={styles.centred}>
        {translate("chat.blockedContact")}
      </AppText>
    </View>
  );
}

const styles = StyleSheet.create({
  bar: { gap: 12, paddingHorizontal: 16, paddingTop: 12 },
  question: { flexGrow: 0 },
  centred: { textAlign: "center" },
  button: { flexGrow: 1, paddingHorizontal: 8 },
});
