/*
 * Holds the state of the backup screen and does its work: it writes and shares a backup, restores
 * one from a picked file, and restores an identity from its words. That work goes through `run`,
 * which marks the screen as busy, closes the dialog on success and tells of a failure. Questions
 * that come up halfway are promises that wait for a button. Where `onRestored` is given, the
 * message about a finished restore has a button that leads there.
 */
import { useEffect, useState } from "react";
import { alertAfterWait, themedAlert } from "@/components/themedAlert";
import type { BackupEnvelope } from "@/crypto/backup";
import { type Locale, useLocale } from "@/i18n/language";
import { reasonOf } from "@/i18n/reasonOf";
import { translate } from "@/runtime/services"; // also right when the language has just changed
import {
  IdentityInUseError,
  type MayBeUnknown,
  type MayReplace,
  noteBackup,
  readLastBackup,
  restoreBackup,
  restorePhrase,
  writeBackup,
} from "@/store/backup";
import { useIdentity } from "@/store/identity";
import { usePreferences } from "@/store/preferences";
import { useProfiles } from "@/store/profiles";
import { isDuress, rememberShownData } from "@/store/shownData";
import { useTheme } from "@/theme";
import { pickBackup } from "./pickBackup";
import { shareExported } from "./shareExported";

type Dialog = { mode: "backup" } | { mode: "restore"; envelope: BackupEnvelope };

const PHRASE_WORDS = 32;

/** What the screen does, one thing at a time. */
export function useBackupWork(onBack: () => void, onRestored?: () => void) {
  const slot = useIdentity((s) => s.activeSlotId);
  const showSettings = useRestoredSettings();
  const [dialog, setDialog] = useState<Dialog | null>(null);
  const [isWorking, setWorking] = useState(false);
  const [lastAt, setLastAt] = useState<number | null>(null);
  // Read again for each profile, as each has its own last backup.
  useEffect(() => {
    void readLastBackup(slot).then(setLastAt);
  }, [slot]);

  /**
   * False when it fails: then the dialog is back. The work must ask `isStillShown` before it shows or
   * shares anything: somebody else may see another profile by then, or the decoy.
   */
  async function run(
    failure: string,
    work: (isStillShown: () => boolean) => Promise<void>,
  ): Promise<boolean> {
    // Taken before the work starts, so that it stands for the data that were shown when the user
    // asked.
    const isStillShown = rememberShownData();
    setWorking(true);
    try {
      await work(isStillShown);
      setDialog(null);
      return true;
    } catch (error) {
      // A failure is kept quiet once other data are shown, since its text could tell of a profile
      // that is no longer open.
      if (!isStillShown()) return false;
      if (error instanceof IdentityInUseError) offerProfile(error);
      else themedAlert(translate(failure), reasonOf(error));
      return false;
    } finally {
      setWorking(false);
    }
  }

  // The identity to restore belongs to another profile on this phone, so the user can open that
  // one instead of restoring it twice.
  const offerProfile = ({ slot: other, profileName: name }: IdentityInUseError) => {
    const open = async () => {
      // `run` has ended by the time the button is pressed, so the busy mark has to be set and
      // cleared here once more.
      setWorking(true);
      try {
        await useProfiles.getState().switchProfile(other);
        setDialog(null);
        // Reached only after the switch has worked; when it fails, the user stays on the screen
        // and is told why.
        (onRestored ?? onBack)();
      } catch (error) {
        themedAlert(translate("common.error"), reasonOf(error));
      } finally {
        setWorking(false);
      }
    };
    themedAlert(translate("backup.inUseTitle"), translate("backup.inUseBody", { name }), [
      { text: translate("common.cancel"), style: "cancel" },
      { text: translate("backup.inUseBtn"), onPress: () => void open() },
    ]);
  };

  // The restore waits for this answer before it goes on. Each button settles the promise, so
  // cancelling ends the wait as well.
  const mayReplace: MayReplace = (present, restored) =>
    new Promise((resolve) =>
      themedAlert(
        translate("backup.replaceTitle"),
        translate("backup.replaceBody", { present, restored }),
        [
          { text: translate("common.cancel"), style: "cancel", onPress: () => resolve(false) },
          {
            text: translate("backup.replaceBtn"),
            style: "destructive",
            onPress: () => resolve(true),
          },
        ],
      ),
    );

  const mayBeUnknown: MayBeUnknown = () =>
    new Promise((resolve) =>
      themedAlert(translate("backup.restorePhraseBtn"), translate("backup.unknownIdentity"), [
        { text: translate("backup.checkWords"), style: "cancel", onPress: () => resolve(false) },
        { text: translate("backup.goOn"), onPress: () => resolve(true) },
      ]),
    );

  // Without `onRestored` the third argument is undefined, and the alert has no button of its own
  // from here. With it, the single button is the way onward.
  const tell = (title: string, message: string) =>
    themedAlert(
      title,
      message,
      onRestored && [{ text: translate("backup.enter"), onPress: onRestored }],
    );

  const create = (passphrase: string) =>
    run("backup.error", async (isStillShown) => {
      const file = await writeBackup(passphrase);
      // Writing can take a while: the finished file isn't offered to whoever sees other data by
      // now.
      if (!isStillShown()) return;
      const outcome = await shareExported(file, {
        mimeType: "application/octet-stream",
        title: translate("backup.shareTitle"),
        doneTitle: translate("backup.backupReady"),
      });
      // There is no app and no folder to hand the file to, so the user at least learns where it
      // lies.
      if (outcome === "noWay" && isStillShown()) {
        themedAlert(
          translate("backup.backupReady"),
          translate("backup.savedTo", { uri: file.uri }),
        );
      }
      // Only a file that the user has kept counts as a backup. After "notKept" or "noWay" the last
      // date stays as it was.
      if (outcome !== "kept") return;
      const now = Date.now();
      // Noted for the profile that was open at the start, even if another is shown by now. Only
      // the date on the screen depends on what is shown.
      await noteBackup(slot, now);
      if (isStillShown()) setLastAt(now);
    });

  const restore = (envelope: BackupEnvelope, passphrase: string) =>
    run("backup.restoreFailed", async (isStillShown) => {
      const restored = await restoreBackup(envelope, passphrase, mayReplace);
      // With nothing restored, this returns without an error, so `run` takes it for done and
      // closes the dialog without a message.
      if (!restored || !isStillShown()) return;
      // Has to come before the texts below are translated, so that they are in the restored
      // language.
      await showSettings(restored.language);
      setLastAt(await readLastBackup(slot));
      const { orvelId, contacts: count, lacksTimers } = restored;
      const [title, text] = onRestored
        ? ["backup.accountRestored", "backup.recoveredMsg"]
        : ["backup.restoreComplete", "backup.recoveredCompleteMsg"];
      const outcome = translate(text, { orvelId, count });
      const warning = lacksTimers ? `\n\n${translate("backup.timersOff")}` : "";
      tell(translate(title), outcome + warning);
    });

  return {
    dialog,
    isWorking,
    lastAt,
    open: setDialog,
    close: () => setDialog(null),

    // After a failure `run` leaves the dialog as it is, so another passphrase can be tried on the
    // same envelope without picking the file again.
    confirm: async (passphrase: string) => {
      if (dialog?.mode === "backup") await create(passphrase);
      if (dialog?.mode === "restore") await restore(dialog.envelope, passphrase);
    },

    pickFile: async () => {
      const tellOfFile = alertAfterWait();
      try {
        // Null, when nothing was picked, fits none of the branches below: no message is shown and
        // no dialog opens.
        const picked = await pickBackup();
        if (picked === "noBackup") {
          tellOfFile(translate("backup.invalidFile"), translate("backup.notValidBackup"));
        } else if (picked === "noEnvelope") {
          tellOfFile(translate("backup.invalidFile"), translate("backup.notValidEnvelope"));
        } else if (picked) setDialog({ mode: "restore", envelope: picked });
      } catch (error) {
        tellOfFile(translate("backup.restoreFailed"), reasonOf(error));
      }
    },

    /** True once the identity is there. */
    restorePhrase: async (text: string): Promise<boolean> => {
      // Capitals, line breaks and double blanks don't matter: " Apple  BEAR " becomes "apple" and
      // "bear". An empty field gives one empty word, so it fails the count below.
      const words = text.trim().toLowerCase().split(/\s+/);
      // Under duress, even 32 words get the same answer as a wrong count, and no restore starts.
      if (words.length !== PHRASE_WORDS || isDuress()) {
        themedAlert(translate("backup.invalidMnemonic"), translate("backup.mnemonicExactly32"));
        return false;
      }
      // Stays null when the restore gives nothing or when other data are shown by then. `run`
      // returns true in both cases, so its result alone doesn't prove that the identity is there.
      let orvelId: string | null = null;
      const isDone = await run("backup.restoreFailed", async (isStillShown) => {
        const restored = await restorePhrase(words, mayReplace, mayBeUnknown);
        if (isStillShown()) orvelId = restored;
      });
      if (!isDone || !orvelId) return false;
      if (onRestored) {
        const text = translate("backup.identityRestoredSuccess", { orvelId });
        tell(translate("backup.accountRecovered"), text);
      } else {
        const text = translate("backup.successfullyRecovered", { orvelId });
        tell(translate("backup.successLabel"), text);
      }
      return true;
    },
  };
}

/** Language and palette change at once. */
function useRestoredSettings() {
  const { setLocale } = useLocale();
  const { setDark, setAutoMode } = useTheme();
  return async (language: Locale | null) => {
    // Read from the store at the time of the call, not while rendering, so that what the restore
    // has changed counts.
    const { themeDark, themeAutoMode } = usePreferences.getState();
    // The automatic mode goes first: the stored dark or light matters only without it.
    if (themeAutoMode) setAutoMode(true);
    else setDark(themeDark);
    // Null leaves the present language alone.
    if (language) await setLocale(language);
  };
}
