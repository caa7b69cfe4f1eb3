/*
 * Edits a poll in a bottom sheet and hands on a cleaned copy. The editor holds the poll as typed,
 * PollFields draws it and sends back changes, and the caller hears of it only through onSave.
 */
import { useTranslation } from "react-i18next";
import { StyleSheet } from "react-native";
import { BottomSheet } from "@/components/BottomSheet";
import { DialogButtons } from "@/components/DialogButtons";
import { ScrollView } from "@/components/lists";
import { themedAlert } from "@/components/themedAlert";
import { useLatestState } from "@/components/useLatestState";
import type { ThemePalette } from "@/theme";
import { PollFields } from "../polls/PollFields";
import { cleanPoll, complaintAbout, MIN_OPTIONS, type Poll } from "../polls/pollText";

interface PollComposerModalProps {
  t: ThemePalette;
  visible: boolean;
  initial: Poll | null;
  onClose: () => void;
  onSave: (poll: Poll) => void;
}

/** For the poll that goes with a post. */
export function PollComposerModal({ t, visible, onClose, ...editor }: PollComposerModalProps) {
  const { t: translate } = useTranslation();
  return (
    <BottomSheet
      t={t}
      visible={visible}
      title={translate("groupPosts.pollModalTitle")}
      onClose={onClose}
    >
      <Editor t={t} onClose={onClose} {...editor} />
    </BottomSheet>
  );
}

function Editor({ t, initial, onClose, onSave }: Omit<PollComposerModalProps, "visible">) {
  const { t: translate } = useTranslation();
  // A new poll starts with two empty options. Changes and save read latest rather than typed, so a
  // change that isn't drawn yet is not lost.
  const [typed, setTyped, latest] = useLatestState<Poll>(
    initial ?? { question: "", options: Array.from({ length: MIN_OPTIONS }, () => "") },
  );
  const save = () => {
    // Cleaning has to come before the check, as it drops blank options: "Tea" and " " leave one,
    // which is refused as too few. The typed rows stay as they are.
    const poll = cleanPoll(latest.current);
    const complaint = complaintAbout(poll);
    if (complaint) themedAlert(translate(complaint.title), translate(complaint.text));
    else onSave(poll);
  };
  return (
    <>
      <ScrollView style={styles.fields} contentContainerStyle={styles.content}>
        <PollFields poll={typed} onChange={(change) => setTyped(change(latest.current))} />
      </ScrollView>
      <DialogButtons t={t} label={translate("common.ok")} onCancel={onClose} onDone={save} />
    </>
  );
}

/**
 * A long poll shrinks and scrolls, which keeps room for the buttons below.
 */
const styles = StyleSheet.create({
  fields: { flexGrow: 0, flexShrink: 1 },
  content: { gap: 14 },
});
