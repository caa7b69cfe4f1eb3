/*
 * Adds one more profile in three stages on a single screen: waiting for a fresh identity, typing a
 * name, picking a colour. The current stage is not stored but worked out from two facts, whether
 * the identity exists and whether the name was confirmed. The name's text lives in the parent, so
 * the name step edits the same value that the colour step shows and saves. Writing starts only in
 * the last step, which marks the keys as in use, creates the profile, switches to it and then
 * reports onCreated.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Avatar } from "@/components/Avatar";
import { Card } from "@/components/Card";
import { Icon } from "@/components/Icon";
import { Page } from "@/components/Page";
import { PrimaryButton } from "@/components/PrimaryButton";
import { TextField } from "@/components/TextField";
import { alertAfterWait, themedAlert } from "@/components/themedAlert";
import { useMounted } from "@/components/useMounted";
import { useWriting, type WritingField } from "@/components/useWriting";
import type { Identity } from "@/crypto/identity";
import { colourKey } from "@/i18n/colourKey";
import { reasonOf } from "@/i18n/reasonOf";
import { AVATAR_PALETTE, DISPLAY_NAME_MAX_LEN, useProfiles } from "@/store/profiles";
import { useTheme } from "@/theme";
import { ColorDiscs } from "./ColorDiscs";
import { Generating } from "./creation/Generating";
import { useNewIdentity } from "./creation/useNewIdentity";

interface CreateProfileScreenProps {
  onBack: () => void;
  /** The new profile is the active one. */
  onCreated: () => void;
}

/**
 * Order matters: Progress compares positions in this list, so a further step has to stand at the
 * place where the user meets it.
 */
const STEPS = ["generating", "name", "color"] as const;
type Step = (typeof STEPS)[number];

const shortId = ({ orvelId }: Identity): string => orvelId.slice(0, 8);

/** Another identity on this phone: its keys, its name, its colour. */
export function CreateProfileScreen({ onBack, onCreated }: CreateProfileScreenProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const [isNamed, setNamed] = useState(false);
  // Without an identity neither later step can be drawn, so an error here is told to the user and
  // the screen is left.
  const { identity, keep } = useNewIdentity((error) => {
    themedAlert(translate("common.error"), reasonOf(error));
    onBack();
  });
  // A missing identity wins over isNamed. Once it is there, isNamed false gives "name" and true
  // gives "color".
  const step = !identity ? "generating" : isNamed ? "color" : "name";
  // The value is empty until the identity arrives. An ID beginning with "AB12-CD3" then gives
  // "ab12cd3": replace with a string pattern takes out the first hyphen only.
  const name = useWriting(identity ? shortId(identity).toLowerCase().replace("-", "") : "");
  return (
    <Page t={t} title={translate("createProfile.title")} onBack={onBack}>
      <Progress step={step} />
      {!identity ? <Generating /> : null}
      {identity && !isNamed ? (
        <NameStep identity={identity} name={name.field} onContinue={() => setNamed(true)} />
      ) : null}
      {identity && isNamed ? (
        <ColorStep identity={identity} name={name.text} onBegin={keep} onCreated={onCreated} />
      ) : null}
    </Page>
  );
}

function Progress({ step }: { step: Step }) {
  const { t } = useTheme();
  const current = STEPS.indexOf(step);
  // At step "name" current is 1: place 0 gets the accent with alpha 66 (hex, 102 of 255, so 40 %),
  // place 1 the full accent and place 2 the border colour. Appending two digits needs t.accent to
  // be a six-digit hex colour.
  const colorAt = (place: number) => {
    if (place === current) return t.accent;
    return place < current ? `${t.accent}66` : t.borderStrong;
  };
  return (
    <View aria-hidden style={styles.progress}>
      {STEPS.map((one, place) => (
        <View key={one} style={[styles.segment, { backgroundColor: colorAt(place) }]} />
      ))}
    </View>
  );
}

interface NameStepProps {
  identity: Identity;
  name: WritingField;
  onContinue: () => void;
}

/**
 * The keyboard's submit key and the button both go on through onContinue, and neither checks for
 * an empty name. That is allowed because ColorStep puts the short ID in place of a blank name when
 * it creates the profile.
 */
function NameStep({ identity, name, onContinue }: NameStepProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  return (
    <>
      <Intro title="createProfile.nameTitle" text="createProfile.nameDesc" />
      <Card t={t}>
        <AppText t={t} kind="label">
          {translate("createProfile.orvelIdLabel")}
        </AppText>
        <AppText t={t} kind="mono" color={t.accent} selectable style={styles.id}>
          {identity.orvelId}
        </AppText>
      </Card>
      <TextField
        t={t}
        autoFocus
        keyboard="name"
        enterKeyHint="next"
        label={translate("createProfile.nameLabel")}
        placeholder={translate("createProfile.namePlaceholder")}
        maxLength={DISPLAY_NAME_MAX_LEN}
        {...name}
        onSubmit={onContinue}
      />
      <PrimaryButton
        t={t}
        label={translate("createProfile.continue")}
        aria-label={translate("createProfile.continueA11y")}
        onPress={onContinue}
      />
    </>
  );
}

interface ColorStepProps {
  identity: Identity;
  name: string;
  /** From then on the keys are in use. */
  onBegin: () => void;
  onCreated: () => void;
}

function ColorStep({ identity, name, onBegin, onCreated }: ColorStepProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  // The second palette entry is chosen at first. The explicit string type lets the state take
  // other colours even if the palette is typed by its literal values.
  const [color, setColor] = useState<string>(AVATAR_PALETTE[1]);
  const [isCreating, setCreating] = useState(false);
  const mounted = useMounted();

  /** A second try goes on with the same identity. Who has left meanwhile stays in their profile. */
  const create = async () => {
    // Disables the button while the work runs. It is set back only after a failure, because on
    // success onCreated takes over.
    setCreating(true);
    // Comes before the first await, so the keys already count as in use if the user leaves while
    // the profile is being created.
    onBegin();
    const tell = alertAfterWait();
    try {
      const { createProfile, switchProfile } = useProfiles.getState();
      // A name of blanks only falls back to the short ID, here with its hyphen: "ab12-cd3".
      // Otherwise the trimmed text is saved, so " Ann " becomes "Ann".
      const chosen = name.trim() || shortId(identity).toLowerCase();
      const { slotId } = await createProfile(chosen, color, identity);
      // The profile exists by now and is kept. Only the switch to it is skipped.
      if (!mounted.current) return;
      await switchProfile(slotId);
      // The switch takes time as well, so the screen may have gone since the check above.
      if (mounted.current) onCreated();
    } catch (error) {
      tell(translate("common.error"), reasonOf(error));
      // An error from createProfile or from switchProfile ends up here, and the button can be
      // pressed again.
      setCreating(false);
    }
  };
  return (
    <>
      <Intro title="createProfile.colorTitle" text="createProfile.colorDesc" />
      <View style={styles.preview}>
        <Avatar t={t} size={80} name={name} color={color} seed={identity.publicKeyB64} />
        <AppText t={t} kind="mono" numberOfLines={1}>
          {name || shortId(identity)}
        </AppText>
      </View>
      <ColorDiscs
        colors={AVATAR_PALETTE}
        perRow={4}
        size={48}
        ring={3}
        chosen={color}
        onChoose={setColor}
        labelOf={(one) =>
          translate("createProfile.colorA11y", { color: translate(colourKey(one)) })
        }
        mark={<Icon name="Check" size={20} strokeWidth={3} color="#ffffff" />}
      />
      <PrimaryButton
        t={t}
        label={translate(isCreating ? "createProfile.creating" : "createProfile.create")}
        aria-label={translate("createProfile.confirmA11y")}
        disabled={isCreating}
        onPress={() => void create()}
      />
    </>
  );
}

/**
 * Both props are translation keys, not finished texts. They are translated here.
 */
function Intro({ title, text }: { title: string; text: string }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  return (
    <View style={styles.intro}>
      <AppText t={t} kind="title">
        {translate(title)}
      </AppText>
      <AppText t={t} color={t.textDim}>
        {translate(text)}
      </AppText>
    </View>
  );
}

const styles = StyleSheet.create({
  progress: { flexDirection: "row", gap: 6 },
  segment: { flex: 1, height: 4, borderRadius: 2 },
  intro: { gap: 6 },
  id: { fontSize: 18, lineHeight: 26 },
  preview: { alignItems: "center", gap: 10, paddingVertical: 8 },
});
