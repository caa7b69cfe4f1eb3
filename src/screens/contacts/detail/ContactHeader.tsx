/*
 * Shows who a contact is: photo, name, the name they chose if a nickname covers it, ID with age,
 * relay and status. The chosen name, relay and status are left out when there is none to show.
 * `hiddenName` and `daysSince` work out their values from the contact on each render. `Photo`
 * makes the avatar pressable only when there is a picture to draw, and keeps the state of the
 * large view to itself.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { avatarForm } from "@/components/avatarForm";
import { ContactAvatar } from "@/components/ContactAvatar";
import { ImageViewerModal } from "@/components/ImageViewerModal";
import { ORVEL_ID_RE, shortOnion } from "@/net/relay";
import { FONTS, useTheme } from "@/theme";
import type { Contact } from "@/types/contact";
import { DAY_MS } from "@/utils/durations";

/**
 * Whole days, rounded down but never below 1: 5 hours ago gives 1, and 50 hours ago gives 2. A
 * time in the future, as after a clock change, gives 1 as well.
 */
const daysSince = (time: number): number => Math.max(1, Math.floor((Date.now() - time) / DAY_MS));

/** The name that the contact chose, where a nickname hides it. */
function hiddenName({ orvelId, name, nickname, profileName }: Contact): string | null {
  // A nickname of blanks alone counts as none, and then nothing is hidden.
  if (!nickname?.trim() || !profileName) return null;
  // A name equal to the ID or to the one on show would only repeat a line. With `Bo` on show and
  // `Robert` as profile name the result is `Robert`; with `Bo` for both it is null.
  return profileName === orvelId || profileName === name ? null : profileName;
}

/** Who it is. */
export function ContactHeader({ contact }: { contact: Contact }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { orvelId, name, addedAt, relayOnion, status } = contact;
  const chosenName = hiddenName(contact);
  return (
    <View style={styles.header}>
      <Photo contact={contact} />
      <AppText
        t={t}
        kind="title"
        numberOfLines={3}
        style={[styles.centred, ORVEL_ID_RE.test(name) && styles.id]}
      >
        {name}
      </AppText>
      {chosenName ? (
        <AppText t={t} kind="secondary" numberOfLines={2} style={styles.centred}>
          {`~${chosenName}`}
        </AppText>
      ) : null}
      <AppText t={t} kind="mono" color={t.textDim} style={styles.centred}>
        {`${orvelId} · ${translate("contactDetail.addedAgo", { count: daysSince(addedAt) })}`}
      </AppText>
      {relayOnion ? (
        <AppText t={t} kind="mono" color={t.textDim} selectable style={styles.centred}>
          {`${translate("contactDetail.relayLabel")}: ${shortOnion(relayOnion)}`}
        </AppText>
      ) : null}
      {status ? (
        <AppText t={t} color={t.textDim} numberOfLines={2} style={[styles.centred, styles.status]}>
          {`"${status}"`}
        </AppText>
      ) : null}
    </View>
  );
}

function Photo({ contact }: { contact: Contact }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  // The viewer stays mounted next to the avatar and is steered by `images`: null while closed, a
  // list of one picture while open.
  const [isOpen, setOpen] = useState(false);
  const { avatarImage } = contact;
  const avatar = <ContactAvatar t={t} size={88} contact={contact} />;
  // Asked only whether there is a photo and for its `uri`; the avatar itself is drawn by
  // `ContactAvatar` either way.
  const form = avatarForm({ photoUri: avatarImage });
  if (form.kind !== "photo") return avatar; // one that can't be drawn here can't be in large either
  return (
    <>
      <Pressable
        role="button"
        aria-label={translate("contactDetail.viewPhoto")}
        onPress={() => setOpen(true)}
        style={({ pressed }) => pressed && styles.pressed}
      >
        {avatar}
      </Pressable>
      <ImageViewerModal t={t} images={isOpen ? [form.uri] : null} onClose={() => setOpen(false)} />
    </>
  );
}

/**
 * `id` applies when the name itself matches the ID pattern, which sets it in a monospaced font,
 * smaller details aside, as an ID and not as a name.
 */
const styles = StyleSheet.create({
  header: { alignItems: "center", gap: 6 },
  centred: { textAlign: "center" },
  id: { fontFamily: FONTS.monoMedium, fontSize: 21 },
  status: { fontStyle: "italic" },
  pressed: { opacity: 0.8 },
});
