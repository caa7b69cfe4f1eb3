/*
 * Shows a view-once item in three stages: a card that names the sender, the item itself after a
 * press, and a black page once viewing is over. The function open loads the item into opened, and
 * isOver marks the end, set by closing the view or by going to another app. An effect's clean-up
 * wipes the item at that moment or on unmount, and onBack follows when nothing covers this screen.
 */
import { useEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import { Page } from "@/components/Page";
import { PrimaryButton } from "@/components/PrimaryButton";
import { useIsShown } from "@/components/shown";
import { themedAlert } from "@/components/themedAlert";
import { useMounted } from "@/components/useMounted";
import { reasonOf } from "@/i18n/reasonOf";
import { appState } from "@/platform/appState";
import { screenProtection } from "@/platform/screenProtection";
import { parseViewOnceBody } from "@/socket/bodyMarkers";
import { useContacts } from "@/store/contacts";
import { useMessages } from "@/store/messages";
import { useTheme } from "@/theme";
import type { Contact } from "@/types/contact";
import { OpenedView } from "./viewOnce/OpenedView";
import { type OpenedItem, openItem } from "./viewOnce/openedItem";

interface ViewOnceScreenProps {
  contact: Contact;
  mediaUri: string;
  messageId: string;
  onBack: () => void;
}

/**
 * Serves beside the marker in the message, and either is enough to make the item a video. The
 * ending counts in upper or lower case and before a query: clip.MP4?x=1 matches, clip.mp4.jpg
 * doesn't.
 */
const VIDEO_FILE = /\.(mp4|mov|m4v)(\?.*)?$/i;
const CAPTURE_KEY = "viewOnce";

/**
 * Holds from mount to unmount, so the card is covered as well as the item. A failure is swallowed
 * and doesn't keep the screen from working.
 */
function useNoCapture(): void {
  useEffect(() => {
    const prevent = (isOn: boolean) =>
      void screenProtection.preventCapture(CAPTURE_KEY, isOn).catch(() => {});
    prevent(true);
    return () => prevent(false);
  }, []);
}

/** Whether the user has gone to another app. */
function useIsAway(): boolean {
  const [isAway, setAway] = useState(false);
  // Any status other than background counts as being here. The effect's clean-up is whatever
  // onChange returns.
  useEffect(() => appState.onChange((status) => setAway(status === "background")), []);
  return isAway;
}

type Opened = OpenedItem & ReturnType<typeof parseViewOnceBody>;

/** A photo or video that can be seen once: however that ends, it is gone. */
export function ViewOnceScreen({ contact, mediaUri, messageId, onBack }: ViewOnceScreenProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { orvelId } = contact;
  const name = useContacts((s) => s.get(orvelId)?.name) ?? contact.name; // it may have come since
  const [opened, setOpened] = useState<Opened | null>(null);
  const [isOver, setOver] = useState(false);
  // A ref, so that a second press before the next render is turned away. It stays true after
  // success and is reset only on failure, to let the user try again.
  const isOpening = useRef(false);
  const mounted = useMounted();
  const isAway = useIsAway();
  const isShown = useIsShown();
  useNoCapture();

  const open = async () => {
    if (isOpening.current) return;
    isOpening.current = true;
    // Read once at the press and not subscribed to, so the caption stays as it was even if the
    // message is emptied during the viewing.
    const message = useMessages.getState().byChat[orvelId]?.find(({ id }) => id === messageId);
    const { isVideo, caption } = parseViewOnceBody(message?.body ?? "");
    const kind = { caption, isVideo: isVideo || VIDEO_FILE.test(mediaUri) };
    try {
      const item = await openItem(orvelId, messageId, mediaUri, kind.isVideo);
      // If the screen went while the item was loading, no effect is left to wipe it, so that is
      // done here.
      if (mounted.current) setOpened({ ...item, ...kind });
      else await item.wipe();
    } catch (error) {
      isOpening.current = false;
      themedAlert(translate("common.error"), reasonOf(error));
    }
  };
  // The wiping is in the clean-up, which runs when isOver turns true or the screen unmounts. With
  // isOver true no further clean-up is returned, so this effect doesn't wipe the same item twice.
  useEffect(() => {
    return opened && !isOver ? () => void opened.wipe() : undefined;
  }, [opened, isOver]);
  // While the user is away the first branch is taken, so onBack waits for the return; isOver stays
  // true by then, and the item doesn't come back.
  useEffect(() => {
    if (opened && isAway) setOver(true);
    else if (isOver && isShown) onBack(); // not before: it would close what covers this screen
  }, [opened, isOver, isAway, isShown, onBack]);

  // Tested before opened, which is still set: the wiped item must not be drawn while onBack is
  // waiting.
  if (isOver) return <View style={styles.black} />;
  if (opened) return <OpenedView t={t} {...opened} onClose={() => setOver(true)} />;
  const title = name
    ? translate("viewOnce.receivedTitle", { name })
    : translate("viewOnce.receivedTitleDefault");
  return (
    <Page t={t} title={translate("viewOnce.title")} onBack={onBack}>
      <View style={styles.card}>
        <View style={[styles.disc, { backgroundColor: t.surface2 }]}>
          <Icon name="EyeOff" size={32} color={t.accent} />
        </View>
        <AppText t={t} kind="title" style={styles.centred}>
          {title}
        </AppText>
        <AppText t={t} color={t.textDim} style={styles.centred}>
          {translate("viewOnce.receivedDesc")}
        </AppText>
      </View>
      <PrimaryButton t={t} label={translate("viewOnce.viewNow")} onPress={() => void open()} />
    </Page>
  );
}

const styles = StyleSheet.create({
  black: { flex: 1, backgroundColor: "#000000" },
  card: { flex: 1, alignItems: "center", justifyContent: "center", gap: 16 },
  disc: { width: 72, height: 72, borderRadius: 36, alignItems: "center", justifyContent: "center" },
  centred: { textAlign: "center" },
});
