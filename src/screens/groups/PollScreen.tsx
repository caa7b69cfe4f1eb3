/*
 * Lets a member write a poll, checks it and hands it to the caller for sending. The fields change
 * a draft held here; on a tap the draft is cleaned, then checked, then sent, and the page closes
 * once the sending has succeeded.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import { Page } from "@/components/Page";
import { PrimaryButton } from "@/components/PrimaryButton";
import { themedAlert } from "@/components/themedAlert";
import { useLatestState } from "@/components/useLatestState";
import { useTheme } from "@/theme";
import type { Group } from "@/types/group";
import { PollFields } from "./polls/PollFields";
import { cleanPoll, complaintAbout, type Poll } from "./polls/pollText";

interface PollScreenProps {
  group: Group;
  onBack: () => void;
  /**
   * The page waits for this promise: the button stays disabled until it settles, and a rejection
   * keeps the page open.
   */
  onSend: (poll: Poll) => Promise<void>;
}

/** Where a poll for a group is written. */
export function PollScreen({ group, onBack, onSend }: PollScreenProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  // A new poll starts with two empty options. The third value is a ref to the newest draft, for
  // code that must not rely on what the last render saw.
  const [typed, setTyped, latest] = useLatestState<Poll>({ question: "", options: ["", ""] });
  const [isSending, setSending] = useState(false);
  const { name, members } = group;
  const create = async () => {
    // Reading the ref takes in a change made after this render. The check runs on the cleaned
    // poll, so what is judged is exactly what is sent.
    const poll = cleanPoll(latest.current);
    const complaint = complaintAbout(poll);
    // A complaint ends it here, before anything is sent, and the draft stays as typed.
    if (complaint) return themedAlert(translate(complaint.title), translate(complaint.text));
    setSending(true);
    try {
      await onSend(poll);
    } finally {
      // Runs after a failure too, or the button would stay disabled.
      setSending(false);
    }
    // Reached after a successful send alone, so a failed one does not lose the draft.
    onBack();
  };
  return (
    <Page t={t} title={translate("poll.title")} onBack={onBack}>
      <View style={styles.line}>
        <Icon name="Lock" size={12} color={t.textDim} />
        <AppText t={t} kind="label" numberOfLines={1} style={styles.shrink}>
          {`${name.toUpperCase()} · ${translate("poll.memberCount", { count: members.length })}`}
        </AppText>
      </View>
      <AppText t={t} kind="label" color={t.accent}>
        {`${translate("poll.anonymousBadge")} ${translate("poll.mixedVotes")}`}
      </AppText>
      <PollFields poll={typed} onChange={(change) => setTyped(change(latest.current))} />
      <View style={styles.line}>
        <Icon name="EyeOff" size={18} color={t.textDim} />
        <AppText t={t} kind="secondary" style={styles.shrink}>
          {translate("poll.anonymityNotice")}
        </AppText>
      </View>
      <PrimaryButton
        t={t}
        label={translate(isSending ? "common.loading" : "poll.create")}
        disabled={isSending}
        onPress={() => void create()}
      />
    </Page>
  );
}

const styles = StyleSheet.create({
  line: { flexDirection: "row", alignItems: "center", gap: 8 },
  shrink: { flexShrink: 1 },
});
