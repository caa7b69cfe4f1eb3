/*
 * Tells the user after a restore that contacts may have to be added again, and stays until it is
 * closed. One hook decides whether there is something to tell, both for the ranking in Notices and
 * for the card. Closing goes through the store's dismiss, after which the hook gives null.
 */
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { useClosing } from "@/components/closings";
import { IconButton } from "@/components/IconButton";
import { writtenTime } from "@/i18n/writtenTime";
import { type RestoredIdentity, useRestoredIdentity } from "@/store/backup/restoredIdentity";
import { useIdentity } from "@/store/identity";
import { useTheme } from "@/theme";

const DAY: Intl.DateTimeFormatOptions = { day: "numeric", month: "long", year: "numeric" };

/** Null: the identity was made here, or the user has seen enough of it. */
export function useRestored(): RestoredIdentity | null {
  // Without an identity this is undefined. If nothing was restored either, both sides of the
  // comparison are undefined and the result is the null in restored. A record of another identity
  // gives null as well.
  const ownId = useIdentity((s) => s.identity?.orvelId);
  return useRestoredIdentity(({ restored }) => (restored?.orvelId === ownId ? restored : null));
}

/** Whom the backup doesn't know writes to the phone of before. */
export function RestoredNotice() {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const restored = useRestored();
  // Stands before the early return, as hooks must, and so also gets to know when the notice goes.
  useClosing(restored !== null);
  if (!restored) return null;
  // Null means a restore without a backup, which has a text of its own; otherwise the text names
  // the backup's day.
  const { backupAt } = restored;
  return (
    <View
      role="status"
      style={[styles.card, { backgroundColor: t.surface, borderColor: t.accent }]}
    >
      <AppText t={t} kind="secondary" color={t.text} style={styles.text}>
        {backupAt === null
          ? translate("home.restoredAlone")
          : translate("home.restoredBackup", { date: writtenTime(backupAt, DAY) })}
      </AppText>
      <IconButton
        t={t}
        icon="X"
        label={translate("common.close")}
        onPress={() =>
          void useRestoredIdentity
            .getState()
            .dismiss()
            .catch(() => {})
        }
      />
    </View>
  );
}

const styles = StyleSheet.create({
  card: {
    flexDirection: "row",
    alignItems: "flex-start",
    marginHorizontal: 16,
    marginBottom: 10,
    paddingLeft: 16,
    borderWidth: 1,
    borderRadius: 14,
  },
  text: { flex: 1, paddingVertical: 12 },
});
