/*
 * Takes a name and a colour for a new identity, or goes on without them. The typed text lives in
 * useWriting and the colour in local state; save reads both, stores them through the identity
 * store if there is something to store, and then calls onEnter. The skip button calls onEnter
 * straight away and stores nothing. Both buttons are disabled while a save runs, and a failed save
 * shows an alert and does not go on.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Avatar } from "@/components/Avatar";
import { ButtonRow } from "@/components/ButtonRow";
import { GhostButton } from "@/components/GhostButton";
import { TOUCH_SIZE } from "@/components/metrics";
import { OrvelMark } from "@/components/OrvelMark";
import { PrimaryButton } from "@/components/PrimaryButton";
import { TextField } from "@/components/TextField";
import { themedAlert } from "@/components/themedAlert";
import { useWriting } from "@/components/useWriting";
import type { Identity } from "@/crypto/identity";
import { colourKey } from "@/i18n/colourKey";
import { reasonOf } from "@/i18n/reasonOf";
import { useIdentity } from "@/store/identity";
import { defaultName } from "@/store/identity/profileItems";
import { useTheme } from "@/theme";
import { Stage } from "./Stage";

const SWATCHES = ["#5bf2b9", "#3ba3f0", "#8b7cf6", "#f06fb0", "#f0a93b", "#f0664b"] as const;
/**
 * Handed to the field as its limit. Save only trims the text and cuts nothing off.
 */
const MAX_NAME_LENGTH = 20;

interface NameAndColourProps {
  /**
   * May be null, as this step can be reached before the identity is made: the avatar is left out
   * then and save stores nothing.
   */
  identity: Identity | null;
  onEnter: () => void;
}

export function NameAndColour({ identity, onEnter }: NameAndColourProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const name = useWriting();
  // The stored colour is preselected only if it is one of the swatches, so that one radio is
  // checked from the start. A stored "#3ba3f0" is kept, while a colour outside the list gives way
  // to "#5bf2b9". This runs on mount only, so a later change in the store doesn't move the choice.
  const [color, setColor] = useState<string>(() => {
    const { avatarColor } = useIdentity.getState();
    return SWATCHES.find((swatch) => swatch === avatarColor) ?? SWATCHES[0];
  });
  const [isSaving, setSaving] = useState(false);
  // Serves as placeholder, in the caption and as the name that is stored when the field is left
  // blank. It stays empty until there is an identity to derive it from.
  const fallback = identity ? defaultName(identity.orvelId) : "";

  const save = async () => {
    const typed = name.current().trim();
    const { avatarColor, updateProfile } = useIdentity.getState();
    // The colour is compared with the stored one, not with the one preselected. If the stored
    // colour is no swatch, color already differs from it, so going on with an empty field still
    // saves. With nothing typed and the stored colour kept, no update is made.
    if (identity && (typed || color !== avatarColor)) {
      setSaving(true);
      try {
        // Name and colour go together, so choosing only a colour also stores the default name. The
        // null stands for no photo.
        await updateProfile(typed || fallback, color, null);
      } catch (error) {
        themedAlert(translate("common.error"), reasonOf(error));
        // The finally block still runs on this return and enables the buttons again, but onEnter
        // is passed over, so the page stays for another try.
        return;
      } finally {
        setSaving(false);
      }
    }
    // Also reached when there was nothing to store.
    onEnter();
  };

  return (
    <Stage
      hasField
      buttons={
        <ButtonRow>
          <GhostButton
            t={t}
            label={translate("onboarding.skipNickname")}
            onPress={onEnter}
            disabled={isSaving}
            style={styles.button}
          />
          <PrimaryButton
            t={t}
            label={translate("onboarding.continueBtn")}
            onPress={() => void save()}
            disabled={isSaving}
            style={styles.button}
          />
        </ButtonRow>
      }
    >
      <View style={styles.header}>
        <OrvelMark t={t} size={28} />
        <AppText t={t} kind="label" color={t.accent}>
          {translate("onboarding.almostDone")}
        </AppText>
      </View>
      <AppText t={t} kind="title" aria-live="polite" style={styles.title}>
        {translate("onboarding.nicknameTitle")}
      </AppText>
      <AppText t={t} kind="secondary">
        {translate("onboarding.nicknameSubtitle")}
      </AppText>
      <View style={styles.look}>
        {identity ? <Avatar t={t} size={64} color={color} seed={identity.publicKeyB64} /> : null}
        <View role="radiogroup" style={styles.swatches}>
          {SWATCHES.map((swatch) => (
            <Pressable
              key={swatch}
              role="radio"
              aria-checked={swatch === color}
              aria-label={translate("onboarding.colorSwatchLabel", {
                color: translate(colourKey(swatch)),
              })}
              onPress={() => setColor(swatch)}
              style={styles.touch}
            >
              <View style={[styles.ring, swatch === color && { borderColor: t.accent }]}>
                <View style={[styles.swatch, { backgroundColor: swatch }]} />
              </View>
            </Pressable>
          ))}
        </View>
      </View>
      <TextField
        t={t}
        label={translate("onboarding.nicknameLabel")}
        placeholder={fallback}
        keyboard="exact"
        maxLength={MAX_NAME_LENGTH}
        {...name.field}
        onSubmit={() => void save()}
      />
      <AppText t={t} kind="caption">
        {translate("onboarding.nicknameDefault", { name: fallback })}
      </AppText>
    </Stage>
  );
}

const styles = StyleSheet.create({
  header: { flexDirection: "row", alignItems: "center", gap: 10 },
  button: { flexGrow: 1, paddingHorizontal: 12 },
  title: { fontSize: 28, lineHeight: 34 },
  look: { gap: 12, alignItems: "center", marginVertical: 4 },
  swatches: { flexDirection: "row", flexWrap: "wrap", justifyContent: "center" },
  touch: { width: TOUCH_SIZE, height: TOUCH_SIZE, alignItems: "center", justifyContent: "center" },
  ring: { padding: 3, borderWidth: 2, borderColor: "transparent", borderRadius: 20 },
  swatch: { width: 30, height: 30, borderRadius: 15 },
});
