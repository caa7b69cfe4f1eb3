/*
 * Takes one text for the members of a distribution list, hands it to sendToMany and reports how
 * many got it. Until then the text is a draft kept under the list's ID; once sending begins,
 * useBroadcast holds a copy and the draft is cleared. The phase drives the view: "idle" has an
 * editable field, "sending" a running count, and "done" the result, with a way back in place of
 * the send button. Two counters, raised as members settle, feed both the progress and the result.
 */
import { useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { ActivityIndicator, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Card } from "@/components/Card";
import { Icon } from "@/components/Icon";
import { Page } from "@/components/Page";
import { PrimaryButton } from "@/components/PrimaryButton";
import { SendButton } from "@/components/SendButton";
import { TextField } from "@/components/TextField";
import { themedAlert } from "@/components/themedAlert";
import { reasonOf } from "@/i18n/reasonOf";
import { useDraft } from "@/screens/chats/chat/useDraft";
import { sendToMany } from "@/socket/sendToMany";
import { typedText } from "@/socket/typedText";
import type { DistributionList } from "@/store/distribution";
import { useIdentity } from "@/store/identity";
import { useTheme } from "@/theme";

interface BroadcastComposeScreenProps {
  list: DistributionList;
  onBack: () => void;
}

/** Writes one text to every member of a list, once. */
export function BroadcastComposeScreen({ list, onBack }: BroadcastComposeScreenProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  // Each list has its own unsent text. `clear` is passed on to useBroadcast, which calls it only
  // when a send has really begun, so a refused text stays in the field.
  const { text, current, field, clear } = useDraft(list.id);
  const { phase, sending, sent, failed, send } = useBroadcast(list, clear);
  const count = list.members.length;
  // Only a count of 1 takes the singular; an empty list reads as plural.
  const recipients = translate(count === 1 ? "broadcast.recipient" : "broadcast.recipients");

  // After "idle" the field shows `sending`, because the draft behind `text` has been cleared by
  // then. `value` has to stand after the spread of `field`, or the draft's value could win.
  return (
    <Page t={t} title={list.name} backLabel={translate("broadcast.backA11y")} onBack={onBack}>
      <Card t={t} style={styles.summary}>
        <Icon name="Broadcast" color={t.accent} />
        <View style={styles.texts}>
          <AppText t={t} kind="strong">
            {list.name}
          </AppText>
          <AppText t={t} kind="label">
            {`${count} ${recipients} · ${translate("broadcast.individualMessages")}`}
          </AppText>
        </View>
      </Card>
      <AppText t={t} kind="secondary">
        {translate("broadcast.about")}
      </AppText>
      <TextField
        t={t}
        multiline
        rows={5}
        {...field}
        value={phase === "idle" ? text : sending}
        disabled={phase !== "idle"}
        placeholder={translate("broadcast.placeholder")}
        aria-label={translate("broadcast.messageA11y")}
      />
      {phase === "sending" ? (
        <View style={styles.progress}>
          <ActivityIndicator color={t.accent} />
          <AppText t={t} kind="label">
            {translate("broadcast.sending", { done: sent + failed, count })}
          </AppText>
        </View>
      ) : null}
      {phase === "done" ? (
        <>
          <Result sent={sent} failed={failed} />
          <PrimaryButton
            t={t}
            label={translate("broadcast.done")}
            aria-label={translate("broadcast.doneA11y")}
            onPress={onBack}
          />
        </>
      ) : (
        <SendButton
          t={t}
          isWide
          label={translate("broadcast.send", { count })}
          isBusy={phase === "sending"}
          canSend={() => current().trim() !== ""}
          onSend={() => void send(current().trim())}
        />
      )}
    </Page>
  );
}

function Result({ sent, failed }: { sent: number; failed: number }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  // One failure is enough for the warning: 3 sent and 1 failed are told as 3 of 4, with 1 failed.
  const isComplete = failed === 0;
  return (
    <Card t={t}>
      <View style={styles.summary}>
        <Icon
          name={isComplete ? "CheckCircle" : "Warning"}
          color={isComplete ? t.accent : t.warn}
        />
        <AppText
          t={t}
          kind="strong"
          role="status"
          aria-live="polite"
          color={isComplete ? t.accent : t.warn}
          style={styles.texts}
        >
          {isComplete
            ? translate("broadcast.sent", { count: sent })
            : translate("broadcast.partlySent", { sent, all: sent + failed, failed })}
        </AppText>
      </View>
      {isComplete ? null : (
        <AppText t={t} kind="secondary">
          {translate("broadcast.failedDesc")}
        </AppText>
      )}
    </Card>
  );
}

/** From "idle" to "done", and never back: nobody gets the text twice. `onBegun` hears of it. */
function useBroadcast(list: DistributionList, onBegun: () => void) {
  const { t: translate } = useTranslation();
  const [phase, setPhase] = useState<"idle" | "sending" | "done">("idle");
  const [sending, setSending] = useState("");
  const [sent, setSent] = useState(0);
  const [failed, setFailed] = useState(0);
  // Kept in a ref because the phase changes only with the next render: a quick second press would
  // still find "idle" and send again.
  const isBegun = useRef(false);

  const send = async (text: string) => {
    const { identity } = useIdentity.getState();
    const alert = (key: "empty" | "notReady") =>
      themedAlert(translate(`broadcast.${key}Title`), translate(`broadcast.${key}Desc`));
    // Comes first, so a repeated press is ignored without an alert.
    if (isBegun.current) return;
    // These refusals leave isBegun unset, so the user can put things right and press again.
    if (!text) return alert("empty");
    if (!identity) return alert("notReady");
    let typed: string;
    try {
      // May throw for a text that it doesn't accept. Nothing has begun at that point, and the
      // draft is still there.
      typed = typedText(text);
    } catch (error) {
      return themedAlert(translate("common.error"), reasonOf(error));
    }
    // No await lies between the check of this flag and here, so two calls can't both get through.
    isBegun.current = true;
    setPhase("sending");
    // Has to be kept before onBegun empties the draft, or the field would go blank during sending.
    setSending(text);
    onBegun();
    // Builds on the previous value and not on the rendered one, as several members may settle
    // between two renders and would otherwise be counted as one.
    const count = (isSent: boolean) => (isSent ? setSent : setFailed)((before) => before + 1);
    // What goes out is the result of typedText, while the field goes on showing the plain text.
    await sendToMany({ identity, members: list.members, text: typed, onSettled: count });
    setPhase("done");
  };
  return { phase, sending, sent, failed, send };
}

const styles = StyleSheet.create({
  summary: { flexDirection: "row", alignItems: "center", gap: 14 },
  texts: { flex: 1, gap: 2 },
  progress: { flexDirection: "row", alignItems: "center", justifyContent: "center", gap: 10 },
});
