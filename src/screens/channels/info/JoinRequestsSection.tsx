/*
 * Lists those who wait to be let into a channel and lets the user approve or reject them one at a
 * time. The list is fetched on mounting and on pressing refresh, and is held in this component. An
 * answered request is taken out locally once the store reports success, without fetching again.
 * Each row shows a code derived from the request's key, to be compared with the one the applicant
 * sees.
 */
import { useCallback, useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { ActivityIndicator, Pressable, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Section } from "@/components/Section";
import { DAY_AND_TIME, writtenTime } from "@/i18n/writtenTime";
import { type PendingJoin, useChannels } from "@/store/channels";
import { useTheme } from "@/theme";
import { orTell } from "../alerts";
import { codeOfRequest } from "../requestCode";

/** Anybody can apply, as often as they like. The next ones show as these are answered. */
const MAX_SHOWN = 50;

interface JoinRequestsSectionProps {
  channelId: string;
  /** Else only while somebody waits: the channel may have been private before. */
  isAlwaysShown: boolean;
}

export function JoinRequestsSection({ channelId, isAlwaysShown }: JoinRequestsSectionProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  /** Null until the relay has answered. */
  const [listed, setListed] = useState<readonly PendingJoin[] | null>(null);
  // Starts as true so that the first drawing shows the spinner and not the text for a list that
  // could not be loaded.
  const [isLoading, setLoading] = useState(true);
  const [answering, setAnswering] = useState<string | null>(null);

  // Depends on the channel alone, so the effect below fetches once per channel and not after each
  // render.
  const load = useCallback(async () => {
    setLoading(true);
    const result = await useChannels
      .getState()
      .listPendingJoins(channelId)
      .catch(() => null);
    // A thrown error and a refusal both leave the list as it was. After a failed refresh the
    // earlier requests therefore stay on screen, and after a failed first load the list stays
    // null, which is told apart from an empty one in the text below.
    if (result?.ok) setListed(result.pending);
    setLoading(false);
  }, [channelId]);
  useEffect(() => void load(), [load]);

  const answer = async (joinEpk: string, approve: boolean) => {
    // One answer at a time. The other rows keep their buttons meanwhile, but pressing them does
    // nothing.
    if (answering) return;
    setAnswering(joinEpk);
    const { answerJoinRequest } = useChannels.getState();
    if (await orTell("common.error", () => answerJoinRequest(channelId, joinEpk, approve))) {
      // Filters the list as it is now, not as it was when the button was pressed, because a
      // refresh may have replaced it during the wait. A null list stays null.
      setListed((all) => all?.filter((one) => one.joinEpk !== joinEpk) ?? null);
    }
    // Runs after a failure too, so the row gets its buttons back and can be answered again.
    setAnswering(null);
  };

  const requests = listed ?? [];
  // This also hides the spinner and the refresh button: a section that isn't always shown appears
  // only once a load has found somebody.
  if (!isAlwaysShown && requests.length === 0) return null;
  // Counts all requests, not just the rows drawn. With 60 waiting the label ends in "· 60" above
  // 50 rows; answering one gives "· 59" and brings up the next row.
  const count = requests.length > 0 ? ` · ${requests.length}` : "";
  return (
    <Section t={t} label={translate("channelInfo.joinRequestsSection") + count}>
      {requests.length === 0 ? (
        <View style={styles.row}>
          {isLoading ? (
            <ActivityIndicator color={t.accent} />
          ) : (
            <AppText t={t} color={t.textDim}>
              {translate(listed ? "channelInfo.noJoinRequests" : "channels.notLoaded")}
            </AppText>
          )}
        </View>
      ) : null}
      {requests.length > 0 ? (
        <AppText t={t} kind="secondary" style={styles.hint}>
          {translate("channelInfo.compareCode")}
        </AppText>
      ) : null}
      {requests.slice(0, MAX_SHOWN).map(({ joinEpk, createdAt }) => (
        <View key={joinEpk} style={[styles.row, { borderBottomColor: t.divider }]}>
          <View style={styles.texts}>
            <AppText t={t} kind="mono">
              {codeOfRequest(joinEpk)}
            </AppText>
            <AppText t={t} kind="caption">
              {writtenTime(createdAt, DAY_AND_TIME)}
            </AppText>
          </View>
          {answering === joinEpk ? (
            <ActivityIndicator color={t.accent} />
          ) : (
            <View style={styles.buttons}>
              {([false, true] as const).map((approve) => (
                <Pressable
                  key={String(approve)}
                  role="button"
                  aria-label={translate(
                    approve ? "channelInfo.approveRequest" : "channelInfo.rejectRequest",
                  )}
                  onPress={() => void answer(joinEpk, approve)}
                  style={styles.button}
                >
                  <AppText t={t} kind="strong" color={approve ? t.accent : t.danger}>
                    {translate(approve ? "channelInfo.approve" : "channelInfo.reject")}
                  </AppText>
                </Pressable>
              ))}
            </View>
          )}
        </View>
      ))}
      <Pressable role="button" onPress={() => void load()} style={styles.refresh}>
        <AppText t={t} kind="label" color={t.accent}>
          {translate("channelInfo.refreshRequests")}
        </AppText>
      </Pressable>
    </Section>
  );
}

const styles = StyleSheet.create({
  row: {
    flexDirection: "row",
    flexWrap: "wrap",
    alignItems: "center",
    alignContent: "center",
    minHeight: 60,
    paddingHorizontal: 16,
    paddingVertical: 6,
  },
  texts: { flex: 1, minWidth: 190 },
  hint: { paddingHorizontal: 16, paddingTop: 12 },
  buttons: { flexDirection: "row", marginLeft: "auto" },
  refresh: { minHeight: 48, justifyContent: "center", paddingHorizontal: 16 },
  button: { minHeight: 48, justifyContent: "center", paddingHorizontal: 8 },
});
