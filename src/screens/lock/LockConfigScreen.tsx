/*
 * Lets the user switch the app lock on and off, change or delete its PIN, and choose when it
 * locks. What is shown comes from the preferences store, so a switch moves when the stored value
 * does, not when it is pressed. Steps that weaken the lock or change its PIN go through asOwner
 * from useLockConfirm, whose element has to be drawn here for it to ask. A new PIN comes from the
 * one PinSheet at the end of the page, and the asking state tells what follows once it is set.
 */
import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { AppText } from "@/components/AppText";
import { BackButton } from "@/components/BackButton";
import { Icon } from "@/components/Icon";
import { ScrollView } from "@/components/lists";
import { Row } from "@/components/Row";
import { Section } from "@/components/Section";
import { Toggle } from "@/components/Toggle";
import { TopBar } from "@/components/TopBar";
import { themedAlert } from "@/components/themedAlert";
import { reasonOf } from "@/i18n/reasonOf";
import { hasShownPin } from "@/store/lock/shownPin";
import { usePreferences } from "@/store/preferences";
import { useTheme } from "@/theme";
import { deletePin, setLockTimeout, switchLockOff, switchLockOn } from "./config/lockSwitch";
import { PinSheet } from "./config/PinSheet";
import { useBiometricKind } from "./config/useBiometricKind";
import { type AsOwner, useLockConfirm } from "./useLockConfirm";

interface LockConfigScreenProps {
  onBack: () => void;
  onLockTest: () => void;
  onLockSettings: () => void;
}

/**
 * In minutes. Zero and 60 have words of their own in labelOf, so another whole hour added here
 * would be shown as minutes.
 */
const TIMEOUTS_MIN = [0, 1, 5, 15, 60] as const;

export function LockConfigScreen(props: LockConfigScreenProps) {
  const { onBack, onLockTest, onLockSettings } = props;
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { bottom } = useSafeAreaInsets();
  const isOn = usePreferences((s) => s.appLockEnabled);
  const hideRecents = usePreferences((s) => s.hideRecents);
  // Read once, without subscribing: the function is needed only to write, and the values above are
  // subscribed to one by one.
  const { set } = usePreferences.getState();
  const [hasPin, setHasPin] = useState(isOn); // until it has been looked up
  /** "enable": the lock goes on with the new PIN. */
  const [asking, setAsking] = useState<"enable" | "change" | null>(null);
  useEffect(() => {
    // If the lookup fails, the guess from isOn stays, so with the lock on the row for deleting
    // remains within reach.
    hasShownPin().then(setHasPin, () => {});
  }, []);

  const { asOwner, element } = useLockConfirm();
  // Neither way changes the switch directly. Off waits for the owner's confirmation; on opens the
  // PIN sheet, and if that is closed without a PIN, the lock stays off.
  const toggleLock = (wanted: boolean) => {
    if (!wanted)
      void asOwner(switchLockOff); // without the lock nothing else would ask
    else setAsking("enable"); // always: nobody remembers a PIN that nothing has asked for
  };
  // The row for deleting goes only after deletePin has succeeded. When it fails, hasPin stays true
  // and the user can try again from the same row.
  const remove = async () => {
    try {
      await deletePin();
      setHasPin(false);
    } catch (error) {
      themedAlert(translate("common.error"), reasonOf(error));
    }
  };
  const askToDelete = () =>
    themedAlert(
      translate("lockConfig.deletePinAlertTitle"),
      translate("lockConfig.deletePinAlertMsg"),
      [
        { text: translate("common.cancel"), style: "cancel" },
        {
          text: translate("lockConfig.deletePin"),
          style: "destructive",
          // The owner was confirmed before this alert opened, so the button deletes without asking
          // a second time.
          onPress: () => void remove(),
        },
      ],
    );
  // With the lock off this says "set" even if a PIN is still stored, because switching on takes a
  // new one in any case. The row and the sheet share the title.
  const pinTitle = translate(isOn && hasPin ? "lockConfig.changePin" : "lockConfig.setPin");

  return (
    <View style={[styles.page, { backgroundColor: t.bg }]}>
      <TopBar
        t={t}
        title={translate("lockConfig.titleBar")}
        left={<BackButton t={t} onPress={onBack} />}
      />
      <ScrollView contentContainerStyle={{ paddingBottom: bottom + 16 }}>
        <Section t={t} label={translate("lockConfig.accessProtection")}>
          <Toggle
            t={t}
            noBorder={!isOn}
            testID="lockConfig-appLock"
            label={translate("lockConfig.appLock")}
            sub={translate(isOn ? "lockConfig.appLockActive" : "lockConfig.appLockDisabled")}
            value={isOn}
            onChange={toggleLock}
          />
          {isOn ? (
            <>
              <BiometricsToggle asOwner={asOwner} />
              <Timeout asOwner={asOwner} />
              <Row t={t} label={pinTitle} onPress={() => void asOwner(() => setAsking("change"))} />
              {hasPin ? (
                <Row
                  t={t}
                  danger
                  label={translate("lockConfig.deletePin")}
                  onPress={() => void asOwner(askToDelete)}
                />
              ) : null}
              <Row
                t={t}
                accent
                noBorder
                label={translate("lockConfig.lockNowTest")}
                onPress={onLockTest}
              />
            </>
          ) : null}
        </Section>
        <Section t={t} label={translate("lockConfig.advanced")}>
          <Row
            t={t}
            noBorder
            icon={<Icon name="Settings" color={t.textDim} />}
            label={translate("lockConfig.lockSettings")}
            onPress={onLockSettings}
          />
        </Section>
        <Section t={t} label={translate("lockConfig.screenPrivacy")}>
          <Toggle
            t={t}
            noBorder
            label={translate("lockConfig.hideRecents")}
            sub={translate("lockConfig.hideRecentsSub")}
            value={hideRecents}
            onChange={(value) => void set("hideRecents", value)}
          />
        </Section>
        <AppText t={t} kind="caption" style={styles.note}>
          {translate("lockConfig.bioDisclaimer")}
        </AppText>
      </ScrollView>
      {element}
      <PinSheet
        visible={asking !== null}
        title={pinTitle}
        onClose={() => setAsking(null)}
        onSet={() => {
          // Brings the row for deleting back when a PIN is set again after having been deleted
          // with the lock on.
          setHasPin(true);
          // Only the way from the toggle switches the lock on. A change of PIN starts from a row
          // that is drawn only while the lock is on.
          if (asking === "enable") void switchLockOn();
          setAsking(null);
        }}
      />
    </View>
  );
}

/** Every finger that the phone knows opens the app then, also one that was added just now. */
function BiometricsToggle({ asOwner }: { asOwner: AsOwner }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const kind = useBiometricKind();
  const isOn = usePreferences((s) => s.biometricsEnabled);
  const change = (value: boolean) => usePreferences.getState().set("biometricsEnabled", value);
  // Without a kind of biometrics to offer, the row is left out, whatever the preference says.
  if (!kind) return null;
  // On adds a way into the app, so the owner has to confirm it. Off takes one away and is stored
  // at once.
  return (
    <Toggle
      t={t}
      label={translate("lockConfig.biometrics")}
      sub={translate("lockConfig.biometricsSub")}
      value={isOn}
      onChange={(value) => void (value ? asOwner(() => change(true)) : change(false))}
    />
  );
}

/** After how long away the app locks. Another page offers other times: then none is marked here. */
function Timeout({ asOwner }: { asOwner: AsOwner }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const current = usePreferences((s) => s.lockTimeoutMin);
  const [isOpen, setOpen] = useState(false);
  // 0 gives "immediately", 60 the words for one hour, and 5 the minutes text with a count of 5. It
  // also has to label a stored time that isn't in the list, such as 30.
  const labelOf = (minutes: number) => {
    if (minutes === 0) return translate("lockSetup.immediately");
    return minutes === 60
      ? translate("lockSetup.hours_one")
      : translate("lockSetup.minutes", { count: minutes });
  };
  const choose = (minutes: number) => {
    // Gets asOwner along, so that a confirmation can be asked for from there. The list closes
    // without waiting for the outcome; the check mark follows the stored value and moves only if
    // that changes.
    void setLockTimeout(minutes, asOwner);
    setOpen(false);
  };
  return (
    <>
      <Row
        t={t}
        label={translate("lockConfig.inactivityTime")}
        sub={labelOf(current)}
        trailing={
          <Icon name={isOpen ? "ChevronUp" : "ChevronDown"} size={18} color={t.textFaint} />
        }
        onPress={() => setOpen(!isOpen)}
      />
      {isOpen
        ? TIMEOUTS_MIN.map((minutes) => (
            <Row
              key={minutes}
              t={t}
              label={labelOf(minutes)}
              trailing={
                minutes === current ? <Icon name="Check" size={18} color={t.accent} /> : <View />
              }
              onPress={() => choose(minutes)}
            />
          ))
        : null}
    </>
  );
}

/**
 * The note stands outside the sections, so it brings its own padding at the sides.
 */
const styles = StyleSheet.create({
  page: { flex: 1 },
  note: { paddingHorizontal: 20, paddingTop: 8 },
});
