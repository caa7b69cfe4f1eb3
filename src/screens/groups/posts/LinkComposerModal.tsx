/*
 * Asks for a link in a bottom sheet and hands it on once acceptLink has taken it. The outer
 * component is the sheet, and the editor inside holds what is typed. Cancelling calls onClose
 * alone, so the caller's link stays as it was.
 */
import { useTranslation } from "react-i18next";
import { AppText } from "@/components/AppText";
import { BottomSheet } from "@/components/BottomSheet";
import { DialogButtons } from "@/components/DialogButtons";
import { TextField } from "@/components/TextField";
import { themedAlert } from "@/components/themedAlert";
import { useWriting } from "@/components/useWriting";
import type { ThemePalette } from "@/theme";
import { acceptLink } from "./draft";

interface LinkComposerModalProps {
  t: ThemePalette;
  visible: boolean;
  /**
   * Null starts with an empty field.
   */
  initial: string | null;
  onClose: () => void;
  onSave: (url: string) => void;
}

/** For the link at the end of a post. */
export function LinkComposerModal({ t, visible, onClose, ...editor }: LinkComposerModalProps) {
  const { t: translate } = useTranslation();
  return (
    <BottomSheet
      t={t}
      visible={visible}
      title={translate("groupPosts.linkModalTitle")}
      onClose={onClose}
    >
      <Editor t={t} onClose={onClose} {...editor} />
    </BottomSheet>
  );
}

function Editor({ t, initial, onClose, onSave }: Omit<LinkComposerModalProps, "visible">) {
  const { t: translate } = useTranslation();
  const typed = useWriting(initial ?? "");
  // Runs for the keyboard's submit and for the OK button. onSave gets what acceptLink returned,
  // not the raw text. A refused link brings an alert and leaves the sheet open; after a good one,
  // closing is up to onSave.
  const save = () => {
    const url = acceptLink(typed.current());
    if (url) onSave(url);
    else themedAlert(translate("groupPosts.badLinkTitle"), translate("groupPosts.badLinkDesc"));
  };
  return (
    <>
      <TextField
        t={t}
        autoFocus
        keyboard="exact"
        aria-label={translate("groupPosts.mediaLink")}
        placeholder="https://…"
        {...typed.field}
        onSubmit={save}
      />
      <AppText t={t} kind="secondary">
        {translate("groupPosts.linkModalSub")}
      </AppText>
      <DialogButtons t={t} label={translate("common.ok")} onCancel={onClose} onDone={save} />
    </>
  );
}
