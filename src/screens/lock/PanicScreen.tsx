/*
 * Lets the user set up what happens when somebody is forced to open the phone: a panic gesture, a
 * remote link, a decoy PIN and automatic wiping. `PanicScreen` first finds out whether the lock is
 * on and has a PIN, and shows either `Settings` or a prompt to configure the lock. `Settings` gets
 * its config from `usePanicConfig` and sends each change back through it. One `dialog` state
 * decides which overlay is open, while `asOwner` guards the steps that change or switch off the
 * decoy.
 */
import { type ReactNode, useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { AppText } from "@/components/AppText";
import { BackButton } from "@/components/BackButton";
import { Button } from "@/components/Button";
import { ButtonRow } from "@/components/ButtonRow";
import { DialogCard } from "@/components/DialogCard";
import { GhostButton } from "@/components/GhostButton";
import { Icon } from "@/components/Icon";
import type { IconName } from "@/components/icons";
import { ScrollView } from "@/components/lists";
import { OverlayModal } from "@/components/OverlayModal";
import { PrimaryButton } from "@/components/PrimaryButton";
import { Row } from "@/components/Row";
import { Section } from "@/components/Section";
import { Toggle } from "@/components/Toggle";
import { TopBar } from "@/components/TopBar";
import { useCopy } from "@/components/useCopy";
import { readAgain } from "@/platform/time/readAgain";
import { mayComeBack } from "@/store/lock/decoyPin";
import { activeDuressHash, type PanicConfig, panicLinkOf } from "@/store/lock/panicConfig";
import { hasStoredPIN } from "@/store/lock/pin";
import { usePreferences } from "@/store/preferences";
import { PANIC_LINK } from "@/store/remoteWipe";
import { useTheme } from "@/theme";
import { DecoyPinDialog } from "./panic/DecoyPinDialog";
import { GestureCards } from "./panic/GestureCards";
import { tellFailure, usablePanicLink, usePanicConfig } from "./panic/usePanicConfig";
import { WipeDialog } from "./panic/WipeDialog";
import { useLockConfirm } from "./useLockConfirm";

interface PanicScreenProps {
  onBack: () => void;
  onConfigureLock: () => void;
}

/** How the phone protects somebody who is made to open it. All of it needs the lock. */
export function PanicScreen({ onBack, onConfigureLock }: PanicScreenProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { bottom } = useSafeAreaInsets();
  const isLockOn = usePreferences((s) => s.appLockEnabled);
  // Null means not known yet. Neither the settings nor the prompt is drawn then, so the prompt
  // doesn't flash up for somebody who has a PIN.
  const [hasPin, setHasPin] = useState<boolean | null>(null);
  useEffect(() => {
    // A failed read counts as no PIN, which leads to the prompt and not to an empty page.
    if (isLockOn) readAgain(hasStoredPIN).then(setHasPin, () => setHasPin(false));
  }, [isLockOn]); // the page stays open below the one that sets up the lock
  // `hasPin` may still be true from before the lock was switched off, so both are needed.
  const isReady = isLockOn && hasPin === true;
  return (
    <View style={[styles.page, { backgroundColor: t.bg }]}>
      <TopBar t={t} title={translate("panic.title")} left={<BackButton t={t} onPress={onBack} />} />
      {isReady ? (
        <Settings />
      ) : isLockOn && hasPin === null ? null : (
        <ScrollView contentContainerStyle={[styles.required, { paddingBottom: bottom + 24 }]}>
          <Ring icon="Lock" />
          <AppText t={t} kind="heading" style={styles.centred}>
            {translate("panic.lockRequiredTitle")}
          </AppText>
          <AppText t={t} color={t.textDim} style={styles.centred}>
            {translate("panic.lockRequiredDesc")}
          </AppText>
          <PrimaryButton t={t} label={translate("panic.configureLock")} onPress={onConfigureLock} />
        </ScrollView>
      )}
    </View>
  );
}

/**
 * The background is the danger colour with `1a` appended as its alpha, about a tenth opaque. That
 * works only while the theme gives `danger` as six hex digits.
 */
function Ring({ icon }: { icon: IconName }) {
  const { t } = useTheme();
  return (
    <View style={[styles.ring, { borderColor: t.danger, backgroundColor: `${t.danger}1a` }]}>
      <Icon name={icon} size={32} color={t.danger} />
    </View>
  );
}

/**
 * Only one can be open at a time; null in the state of `Settings` means none.
 */
type Dialog = "wipe" | "decoy" | "link";

/**
 * Mounted only once the lock is on and a PIN is known to exist, so nothing in here checks for them
 * again.
 */
function Settings() {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { bottom } = useSafeAreaInsets();
  const { config, load, change, renewLink } = usePanicConfig();
  // The overlay's own `onClose` does nothing, so a dialog ends through the `close` that it is
  // given. The decoy dialog is rendered directly, the other two inside a `DialogCard`.
  const [dialog, setDialog] = useState<Dialog | null>(null);
  const { asOwner, element } = useLockConfirm();
  const close = () => setDialog(null);
  // Nothing is drawn until there is a config. This has to stay below the hooks, which must run in
  // the same order on each render.
  if (!config) return null;
  // Callers don't wait for the write. A failure ends in `tellFailure` and not in an unhandled
  // rejection.
  const update = (changes: Partial<PanicConfig>) => void change(changes).catch(tellFailure);
  // Taken from the hash that is in force and not from `duressPin` alone, so the toggle, the dots
  // and the length option agree on whether there is a decoy.
  const isDecoyOn = activeDuressHash(config) !== null;
  /** With another PIN than the user knows there would be no decoy in the moment that it is for. */
  const chooseDecoyPin = () => void asOwner(() => setDialog("decoy"));
  // Switching off asks for the owner first. Switching on only sets the flag if `mayComeBack`
  // accepts the PIN that is stored; otherwise a new one has to be chosen, and the toggle stays off
  // until that is saved.
  const toggleDecoy = async (duressPin: boolean) => {
    if (!duressPin) await asOwner(() => update({ duressPin }));
    else if (await mayComeBack(config)) update({ duressPin });
    else chooseDecoyPin(); // saving a PIN switches it on
  };

  return (
    <>
      <ScrollView contentContainerStyle={{ paddingBottom: bottom + 24 }}>
        <View style={styles.head}>
          <Ring icon="Shield" />
          <AppText t={t} kind="heading" style={styles.centred}>
            {translate("panic.heroTitle")}
          </AppText>
          <AppText t={t} color={t.textDim} style={styles.centred}>
            {translate("panic.heroDesc")}
          </AppText>
        </View>
        <Section
          t={t}
          label={translate("panic.gestureSection")}
          hint={translate("panic.gestureAction")}
          hintColor={t.danger}
        >
          <GestureCards value={config.gesture} onChoose={(gesture) => update({ gesture })} />
        </Section>
        <RemoteTrigger config={config} onRenew={() => setDialog("link")} />
        <Section t={t} label={translate("panic.duressPinSection")}>
          <Toggle
            t={t}
            label={translate("panic.activateDecoyPin")}
            sub={translate("panic.duressPinAction")}
            value={isDecoyOn}
            onChange={(duressPin) => void toggleDecoy(duressPin)}
          />
          {isDecoyOn ? (
            <AppText t={t} kind="secondary" style={styles.silence}>
              {translate("panic.duressSilence")}
            </AppText>
          ) : null}
          {isDecoyOn && !config.hidePin ? (
            <View style={styles.current}>
              <AppText t={t} kind="label">
                {translate("panic.currentPin")}
              </AppText>
              <AppText t={t} style={styles.boxes}>
                {"●".repeat(config.pinLength ?? 0)}
              </AppText>
            </View>
          ) : null}
          {isDecoyOn ? (
            <Toggle
              t={t}
              label={translate("panic.hidePinLength")}
              sub={translate("panic.hidePinLengthSub")}
              value={config.hidePin}
              onChange={(hidePin) => update({ hidePin })}
            />
          ) : null}
          <Row t={t} noBorder label={translate("panic.changeDecoyPin")} onPress={chooseDecoyPin} />
        </Section>
        <Section t={t} label={translate("panic.autoWipeSection")}>
          <Toggle
            t={t}
            noBorder
            label={translate("panic.autoWipe")}
            sub={translate("panic.autoWipeSub")}
            value={config.autoWipe}
            onChange={(autoWipe) => update({ autoWipe })}
          />
        </Section>
        <View style={styles.action}>
          <Button
            t={t}
            label={translate("panic.activatePanic")}
            ink="#ffffff"
            look={{ backgroundColor: t.danger }}
            onPress={() => setDialog("wipe")}
          />
        </View>
      </ScrollView>
      {element}
      <OverlayModal visible={dialog !== null} onClose={() => {}}>
        {dialog === "decoy" ? (
          <DecoyPinDialog onClose={close} onSaved={() => void load().catch(() => {})} />
        ) : (
          <DialogCard t={t}>
            {dialog === "wipe" ? <WipeDialog onClose={close} /> : null}
            {dialog === "link" ? (
              <NewLink
                onClose={close}
                onRenew={() => {
                  // Closed first, so the dialog is gone while the link is renewed and a failure
                  // isn't reported behind it.
                  close();
                  renewLink().catch(tellFailure);
                }}
              />
            ) : null}
          </DialogCard>
        )}
      </OverlayModal>
    </>
  );
}

/**
 * Handed to `useCopy`, whose `copied` switches the button's label.
 */
const COPIED_MS = 2_000;

/**
 * Has three states. With a usable link the address is shown and can be copied. Without one there
 * are dots and the copy button is disabled. If the config does hold a link but `usablePanicLink`
 * gives none, a warning is added below the dots. Renewing is possible in all three.
 */
function RemoteTrigger({ config, onRenew }: { config: PanicConfig; onRenew: () => void }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { copied, copy } = useCopy(COPIED_MS);
  // Both the copy button and the warning depend on this, so a link that isn't usable can't be
  // copied from here.
  const link = usablePanicLink(config);
  return (
    <Section t={t} label={translate("panic.remoteTriggerSection")}>
      <View style={styles.trigger}>
        <AppText t={t} kind="secondary">
          {translate("panic.remoteTriggerDesc")}
        </AppText>
        <AppText t={t} kind="mono" selectable style={[styles.link, { borderColor: t.border }]}>
          {link ? `${PANIC_LINK}?token=${config.remoteToken}` : "..."}
        </AppText>
        {panicLinkOf(config) && !link ? (
          <AppText t={t} kind="secondary" color={t.warn}>
            {translate("panic.linkOfOther")}
          </AppText>
        ) : null}
        <ButtonRow>
          <PrimaryButton
            t={t}
            label={translate(copied ? "panic.copied" : "panic.copyLink")}
            disabled={!link}
            onPress={() => link && copy(link)}
          />
          <GhostButton t={t} label={translate("panic.regenerate")} onPress={onRenew} />
        </ButtonRow>
      </View>
    </Section>
  );
}

/**
 * Asks before the link is replaced. It changes nothing itself: `onRenew` closes the dialog and
 * starts the renewal, `onClose` leaves the old link in place.
 */
function NewLink({ onClose, onRenew }: { onClose: () => void; onRenew: () => void }): ReactNode {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  return (
    <>
      <AppText t={t} kind="heading">
        {translate("panic.regenerateConfirmTitle")}
      </AppText>
      <AppText t={t} color={t.textDim}>
        {translate("panic.regenerateConfirmDesc")}
      </AppText>
      <ButtonRow>
        <GhostButton t={t} label={translate("common.cancel")} onPress={onClose} />
        <PrimaryButton t={t} label={translate("panic.regenerate")} onPress={onRenew} />
      </ButtonRow>
    </>
  );
}

/**
 * The ring's radius is half its side, 36 of 72, which makes it a circle; change them together.
 * `flexGrow` in `required` centres a short prompt and still lets a long one scroll.
 */
const styles = StyleSheet.create({
  page: { flex: 1 },
  centred: { textAlign: "center" },
  required: {
    flexGrow: 1,
    alignItems: "center",
    justifyContent: "center",
    gap: 16,
    paddingHorizontal: 32,
    paddingTop: 24,
  },
  ring: {
    width: 72,
    height: 72,
    borderRadius: 36,
    borderWidth: 1.5,
    alignItems: "center",
    justifyContent: "center",
  },
  head: { alignItems: "center", gap: 12, paddingHorizontal: 24, paddingVertical: 20 },
  trigger: { gap: 12, padding: 14 },
  link: { padding: 12, borderWidth: 1, borderRadius: 8 },
  current: { gap: 6, paddingHorizontal: 16, paddingVertical: 10 },
  silence: { paddingHorizontal: 16, paddingTop: 10 },
  boxes: { letterSpacing: 10 },
  action: { padding: 16 },
});
