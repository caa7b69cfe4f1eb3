/*
 * Shows the parts that lists and settings are built from: sections with segments, toggles and
 * rows, then people and an empty state. The segments and two of the toggles are really operated,
 * with their values held in the page, while the rest only look pressable. Nothing is saved, so
 * leaving the page brings back the starting values.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { EmptyState } from "@/components/EmptyState";
import { Icon } from "@/components/Icon";
import { IconButton } from "@/components/IconButton";
import { PersonRow } from "@/components/PersonRow";
import { Row } from "@/components/Row";
import { Section } from "@/components/Section";
import { Segments } from "@/components/Segments";
import { Toggle } from "@/components/Toggle";
import type { ThemePalette } from "@/theme";
import type { Contact } from "@/types/contact";

const nothing = () => {};

/**
 * A complete contact, used as it is for the first person and as the base for the second.
 */
const SOMEBODY: Contact = {
  orvelId: "04H-MASW-9NF6",
  publicKeyB64: "abc",
  name: "Élodie",
  verified: true,
  addedAt: 1,
};

export function RowsPage({ t }: { t: ThemePalette }) {
  // Renamed because `t` is already the palette.
  const { t: text } = useTranslation();
  // Starts on while the next one starts off, so both positions of a toggle are seen without
  // touching anything.
  const [hidden, setHidden] = useState(true);
  const [locked, setLocked] = useState(false);
  // Must equal the `value` of one of the choices for a segment to be marked; "auto" is the middle
  // one.
  const [mode, setMode] = useState("auto");
  // The last entry of the toggles and of the rows gets `noBorder`, since no neighbour follows that
  // it would have to be divided from. The third toggle is disabled and fixed to on, so it shows
  // that state without needing any of its own. The row for the key type has neither icon nor
  // handler and only informs. The second person has the ID as name and isn't verified, which is
  // how a contact without a name of its own looks; in place of a press on the row it has a button
  // at the end.
  return (
    <>
      <Section t={t} label={text("privacy.appearanceSection")}>
        <Segments
          t={t}
          label={text("privacy.appearanceSection")}
          choices={[
            { value: "light", label: text("privacy.modeLight") },
            { value: "auto", label: text("privacy.modeAuto") },
            { value: "dark", label: text("privacy.modeDark") },
          ]}
          value={mode}
          onChange={setMode}
        />
      </Section>
      <Section t={t} label={text("lockConfig.screenPrivacy")} hint={text("lockConfig.advanced")}>
        <Toggle
          t={t}
          icon={<Icon name="EyeOff" color={t.accent} />}
          label={text("lockConfig.hideRecents")}
          sub={text("lockConfig.hideRecentsSub")}
          value={hidden}
          onChange={setHidden}
        />
        <Toggle
          t={t}
          icon={<Icon name="Lock" color={t.accent} />}
          label={text("lockConfig.appLock")}
          sub={text("lockConfig.appLockActive")}
          value={locked}
          onChange={setLocked}
        />
        <Toggle
          t={t}
          disabled
          noBorder
          icon={<Icon name="Fingerprint" color={t.accent} />}
          label={text("lockConfig.biometrics")}
          sub={text("lockConfig.biometricsSub")}
          value
          onChange={nothing}
        />
      </Section>
      <Section t={t} label={text("lockConfig.accessProtection")}>
        <Row
          t={t}
          icon={<Icon name="Key" color={t.accent} />}
          label={text("lockConfig.changePin")}
          onPress={nothing}
        />
        <Row
          t={t}
          icon={<Icon name="Settings" color={t.accent} />}
          label={text("lockConfig.lockSettings")}
          sub={text("lockConfig.bioDisclaimer")}
          trailing={<Icon name="ExternalLink" size={18} color={t.textFaint} />}
          onPress={nothing}
        />
        <Row t={t} label={text("keys.keyType")} sub={text("keys.keyTypeValue")} />
        <Row
          t={t}
          danger
          noBorder
          icon={<Icon name="Trash" color={t.danger} />}
          label={text("lockConfig.deletePin")}
          onPress={nothing}
        />
      </Section>
      <PersonRow t={t} contact={SOMEBODY} avatarSize={42} onPress={nothing} />
      <PersonRow
        t={t}
        contact={{ ...SOMEBODY, name: SOMEBODY.orvelId, verified: false }}
        avatarSize={42}
        trailing={
          <IconButton t={t} icon="Chat" label={text("common.messages")} onPress={nothing} />
        }
      />
      <EmptyState
        t={t}
        icon="Users"
        title={text("contacts.emptyTitle")}
        text={text("contacts.emptyDesc")}
        action={{ label: text("contacts.addContact"), onPress: nothing }}
      />
    </>
  );
}
