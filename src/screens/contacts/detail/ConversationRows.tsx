/*
 * Draws the rows of a contact's detail page that set how the conversation looks and behaves.
 * Nickname and zero trust are drawn from the contact prop and written to the contacts store, so a
 * change shows once the caller passes an updated contact. The wallpaper row reads its choice from
 * storage after mounting and then keeps it in local state. The timer row reads the messages store
 * but leaves the changing to the caller.
 */
import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { Icon } from "@/components/Icon";
import { Row } from "@/components/Row";
import { Toggle } from "@/components/Toggle";
import { themedAlert } from "@/components/themedAlert";
import { loadWallpaper, WALLPAPERS } from "@/screens/chats/chat/Wallpaper";
import { WallpaperPicker } from "@/screens/chats/chat/WallpaperPicker";
import { useContacts } from "@/store/contacts";
import { useMessages } from "@/store/messages";
import { useTheme } from "@/theme";
import type { Contact } from "@/types/contact";
import { labelOf, timerOf } from "../disappearing";
import { NicknameModal } from "./NicknameModal";
import { NotificationRow } from "./NotificationRow";

interface ConversationRowsProps {
  contact: Contact;
  /**
   * Runs when the timer row is pressed; nothing in here opens a timer picker.
   */
  onEphemeral: () => void;
}

/** How the conversation with a contact looks and behaves. */
export function ConversationRows({ contact, onEphemeral }: ConversationRowsProps) {
  return (
    <>
      <NicknameRow contact={contact} />
      <WallpaperRow orvelId={contact.orvelId} />
      <TimerRow chatId={contact.orvelId} onPress={onEphemeral} />
      <ZeroTrustToggle contact={contact} />
      <NotificationRow contact={contact} />
    </>
  );
}

function NicknameRow({ contact: { orvelId, nickname, profileName } }: { contact: Contact }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const [isOpen, setOpen] = useState(false);
  // Closes the dialog without waiting for the store. Null clears the nickname. A failed write is
  // swallowed, and the row goes on showing the nickname from the prop.
  const save = (changed: string | null) => {
    setOpen(false);
    useContacts
      .getState()
      .setNickname(orvelId, changed)
      .catch(() => {});
  };
  return (
    <>
      <Row
        t={t}
        icon={<Icon name="Pencil" color={t.textDim} />}
        label={translate("contactDetail.nicknameTitle")}
        sub={nickname?.trim() || translate("contactDetail.nicknameNone")}
        onPress={() => setOpen(true)}
      />
      <NicknameModal
        visible={isOpen}
        value={nickname ?? null}
        profileName={profileName || orvelId}
        onSave={save}
        onCancel={() => setOpen(false)}
      />
    </>
  );
}

function WallpaperRow({ orvelId }: { orvelId: string }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const [isOpen, setOpen] = useState(false);
  const [chosen, setChosen] = useState<number | null>(null);
  // Storage answers late, so a choice the user has made meanwhile must win: with 3 picked while a
  // stored 1 is still loading, 3 stays. A picked 0 survives too, because ?? replaces only null and
  // undefined.
  useEffect(() => {
    void loadWallpaper(orvelId).then((stored) => setChosen((newer) => newer ?? stored));
  }, [orvelId]);
  // Until storage has answered, the first wallpaper counts as current. An index that WALLPAPERS
  // doesn't have gets the first one's label as well.
  const option = chosen ?? 0;
  return (
    <>
      <Row
        t={t}
        icon={<Icon name="Image" color={t.textDim} />}
        label={translate("contactDetail.wallpaper")}
        sub={translate(WALLPAPERS[option] ?? WALLPAPERS[0])}
        onPress={() => setOpen(true)}
      />
      <WallpaperPicker
        visible={isOpen}
        contactOrvelId={orvelId}
        current={option}
        onClose={() => setOpen(false)}
        onSelect={(selected) => {
          setChosen(selected);
          setOpen(false);
        }}
      />
    </>
  );
}

function TimerRow({ chatId, onPress }: { chatId: string; onPress: () => void }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  // The selector returns an entry of the constant TIMERS list, so the row is drawn anew only when
  // the timer really changes. 300 seconds give the entry "5m" and the text key
  // "ephemeral.5mLabel"; a number that isn't listed, such as 45, shows as off.
  const timer = useMessages((s) => timerOf(s.getEphemeralTimer(chatId)));
  return (
    <Row
      t={t}
      icon={<Icon name="Timer" color={t.textDim} />}
      label={translate("contactDetail.burnMessages")}
      sub={translate(labelOf(timer))}
      onPress={onPress}
    />
  );
}

function ZeroTrustToggle({ contact: { orvelId, zeroTrust = false } }: { contact: Contact }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  // The notice comes after the await, so it never announces a mode that the store failed to set.
  // Switching off succeeds silently.
  const change = async (isOn: boolean) => {
    await useContacts.getState().setZeroTrust(orvelId, isOn);
    if (!isOn) return;
    themedAlert(
      translate("contactDetail.zeroTrustActivated"),
      translate("contactDetail.zeroTrustActivatedDesc"),
    );
  };
  return (
    <Toggle
      t={t}
      icon={<Icon name="ShieldAlert" color={t.textDim} />}
      label={translate("contactDetail.zeroTrustLabel")}
      sub={translate(zeroTrust ? "contactDetail.zeroTrustSubOn" : "contactDetail.zeroTrustSubOff")}
      value={zeroTrust}
      onChange={(isOn) => void change(isOn).catch(() => {})}
    />
  );
}
