/*
 * Wraps ContactSheet with a search text of its own and the same icon behind each name. The props
 * are passed on whole, then onClose and onPick are replaced by versions that first empty the
 * search.
 */
import { useState } from "react";
import type { ThemePalette } from "@/theme";
import type { Contact } from "@/types/contact";
import { ContactSheet } from "./ContactSheet";
import { Icon } from "./Icon";

interface ContactPickerSheetProps {
  t: ThemePalette;
  visible: boolean;
  contacts: readonly Contact[];
  title: string;
  emptyText: string;
  trailingIcon?: "plus" | "send";
  onClose: () => void;
  /** The sheet stays open until the caller closes it. */
  onPick: (contact: Contact) => void;
}

export function ContactPickerSheet(props: ContactPickerSheetProps) {
  const { t, trailingIcon = "plus", onClose, onPick } = props;
  const [query, setQuery] = useState("");
  const icon = trailingIcon === "send" ? "Send" : "Plus";
  return (
    <ContactSheet
      {...props}
      query={query}
      onQuery={setQuery}
      onClose={() => {
        // The text is kept here, not in the sheet, so it would still be there at the next opening
        // if the caller only toggles visible.
        setQuery("");
        onClose();
      }}
      onPick={(contact) => {
        setQuery("");
        onPick(contact);
      }}
      trailing={() => <Icon name={icon} size={18} color={t.textDim} />}
    />
  );
}
