/*
 * Shows a line of text in each listed kind, and below it the input fields in their variants:
 * search, single line, secret digits, several lines and disabled. The fields are controlled and
 * share one record of texts in Fields, where each has its own name as the key. What is typed stays
 * in that record and is gone when the page unmounts.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { AppText, type TextKind } from "@/components/AppText";
import { IconButton } from "@/components/IconButton";
import { SearchField } from "@/components/SearchField";
import { TextField } from "@/components/TextField";
import type { ThemePalette } from "@/theme";

/**
 * The order here is the order on the page. The type rejects a name that isn't a TextKind, but it
 * doesn't notice when a kind is left out.
 */
const KINDS: readonly TextKind[] = [
  "title",
  "heading",
  "body",
  "strong",
  "secondary",
  "caption",
  "label",
  "mono",
];

/** For some of these the system has to lend its letters. */
const LETTERS = "Añ àèìòù ß Ωμ Жизнь سلام 🦊";

export function TextPage({ t }: { t: ThemePalette }) {
  return (
    <View style={styles.page}>
      {KINDS.map((kind) => (
        <AppText key={kind} t={t} kind={kind}>
          {kind} {LETTERS}
        </AppText>
      ))}
      <Fields t={t} />
    </View>
  );
}

function Fields({ t }: { t: ThemePalette }) {
  // Renamed because t is already the palette in this component.
  const { t: text } = useTranslation();
  // Only the id starts with a text, so that its error shows at once. Any text that isn't empty
  // keeps the error, and clearing the field turns it into null.
  const [written, setWritten] = useState<Record<string, string>>({ id: "ABC-12" });
  // Gives the props that the fields have in common. A name without an entry yet yields an empty
  // string, so its field is controlled from the first render.
  const field = (name: string) => ({
    t,
    value: written[name] ?? "",
    // Builds on the state before it, so that a change to one field keeps the texts of the others.
    onChange: (value: string) => setWritten((before) => ({ ...before, [name]: value })),
  });
  return (
    <>
      <SearchField {...field("search")} placeholder={text("search.placeholder")} />
      <TextField
        {...field("name")}
        keyboard="name"
        label={text("createProfile.nameLabel")}
        placeholder={text("createProfile.namePlaceholder")}
      />
      <TextField
        {...field("id")}
        keyboard="id"
        label={text("attachSheet.contact")}
        placeholder={text("addContact.idPlaceholder")}
        error={written.id ? text("addContact.invalidFormat") : null}
        trailing={
          <IconButton t={t} icon="Copy" label={text("addContact.pasteA11y")} onPress={() => {}} />
        }
      />
      <TextField
        {...field("pin")}
        secure
        keyboard="digits"
        maxLength={6}
        placeholder={text("lockConfig.enterPinPrompt")}
      />
      <TextField
        {...field("about")}
        multiline
        rows={3}
        label={text("profile.statusSection")}
        placeholder={text("channels.descPlaceholder")}
      />
      <TextField
        {...field("message")}
        multiline
        enterKeyHint="send"
        placeholder={text("chat.messagePlaceholder")}
        onSubmit={() => setWritten({ ...written, message: "" })}
        trailing={
          <IconButton
            t={t}
            icon="Send"
            color={t.accent}
            label={text("chat.sendAccessibilityLabel")}
            onPress={() => setWritten({ ...written, message: "" })}
          />
        }
      />
      <TextField {...field("none")} disabled placeholder={text("search.placeholder")} />
    </>
  );
}

const styles = StyleSheet.create({ page: { padding: 16, gap: 14 } });
