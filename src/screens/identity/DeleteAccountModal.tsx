/*
 * Leads through the removal or permanent deletion of one or more profiles in a single dialog. The
 * state lives in useDeletion: the current step, the ticked profiles, the chosen successor and the
 * failures. One switch over the step yields title and body, another yields the controls, so both
 * have to know the same steps. Buttons either alter that state through change or start the work
 * through run, whose argument tells permanent deletion (true) from removal (false). No button here
 * sets the steps "deleting" and "error"; they come from the hook.
 */
import { useTranslation } from "react-i18next";
import { ActivityIndicator, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import { ScrollView } from "@/components/lists";
import { NewButtons } from "@/components/NewButtons";
import { OverlayModal } from "@/components/OverlayModal";
import { useTheme } from "@/theme";
import { listFailures, namesOf, scopeOf } from "./deletion/choice";
import { ModalBtn, OptionBtn, PickRow } from "./deletion/parts";
import { type Deletion, useDeletion } from "./deletion/useDeletion";
import { whyLeft } from "./deletion/whyLeft";

interface DeleteAccountModalProps {
  visible: boolean;
  onClose: () => void;
  /**
   * Left out, the step "removeInfo" simply has no backup button.
   */
  onOpenBackup?: () => void;
}

/** From the choice of profiles to their end. */
export function DeleteAccountModal({ visible, onClose, onOpenBackup }: DeleteAccountModalProps) {
  const { t } = useTheme();
  const deletion = useDeletion(visible, onClose);
  const { step, close } = deletion;
  const { title, body } = useTexts(deletion);
  // During "deleting" a request to close is swallowed, so the dialog cannot be dismissed over
  // running work. In the other steps it goes through the hook's close, as the cancel button does.
  // Using the step as the key of NewButtons makes React mount the controls anew at each step
  // instead of reusing those of the step before.
  return (
    <OverlayModal visible={visible} onClose={step === "deleting" ? () => {} : close}>
      <View
        role="dialog"
        aria-label={title}
        style={[
          styles.card,
          { backgroundColor: t.surface, borderColor: t.danger, borderRadius: t.radiusL },
        ]}
      >
        <ScrollView alwaysBounceVertical={false} contentContainerStyle={styles.content}>
          <View style={styles.header}>
            <Icon name="Trash" color={t.danger} />
            <AppText t={t} kind="heading" color={t.danger} style={styles.title}>
              {title}
            </AppText>
          </View>
          {body ? (
            <AppText t={t} color={t.textDim}>
              {body}
            </AppText>
          ) : null}
          <NewButtons key={step}>
            <Controls {...deletion} onOpenBackup={onOpenBackup} />
          </NewButtons>
        </ScrollView>
      </View>
    </OverlayModal>
  );
}

/**
 * Gives the wording for the current step. "deleting" has no body, and the dialog then leaves that
 * paragraph out. There is no default case, so a new step needs its own case here and in Controls.
 */
function useTexts({ step, choice, forever, failed, reason }: Deletion) {
  const { t } = useTranslation();
  const text = (key: string, values = {}) => t(`deleteAccount.${key}`, values);
  const scope = scopeOf(choice);
  // i18next also uses count to pick the plural form, so it has to keep this name.
  const values = { count: choice.selected.length, names: namesOf(choice) };
  // Only "Many" stands for several profiles; the other scopes all speak of a single one.
  const isOne = scope !== "Many";
  switch (step) {
    case "pick":
      return { title: text("chooseTitle"), body: text("pickBody") };
    case "pickPrimary":
      return { title: text("pickPrimaryTitle"), body: text("pickPrimaryBody") };
    case "choose": {
      // One profile gives "chooseBodyProfile" if choice.hasOffers is set and "chooseBody" if not.
      // Several give "chooseBodyMany" in both cases.
      const key = isOne ? `chooseBody${choice.hasOffers ? "Profile" : ""}` : "chooseBodyMany";
      return { title: text("chooseTitle"), body: text(key, values) };
    }
    case "removeInfo":
      return { title: text("removeTitle"), body: text(`removeBody${isOne ? "" : "Many"}`) };
    case "confirm":
      // The scope itself is the suffix here, so each value that scopeOf can return needs a text of
      // its own. The same holds for "wipeAnywayBody" and "foreverOptionSub".
      return { title: text("confirmTitle"), body: text(`confirmBody${scope}`, values) };
    case "deleting":
      return { title: text(forever ? "confirmTitle" : "removeTitle") };
    case "wipeAnyway":
      return { title: text("wipeAnywayTitle"), body: text(`wipeAnywayBody${scope}`) };
    case "error": {
      const title = text("errorTitle");
      const [first] = failed;
      // An empty failed list means that no single profile can be named, so the general reason is
      // told. This test has to come first, because the next line reads first.error. With one
      // profile its own error is shown, with several a list.
      if (!first) return { title, body: text("removeErrorBody", { reason: whyLeft(reason) }) };
      if (isOne) return { title, body: text("errorBody", { reason: whyLeft(first.error) }) };
      return { title, body: text("failedBody", { list: listFailures(choice, failed) }) };
    }
  }
}

/**
 * Draws the buttons of the current step. Each step except "deleting" ends with the same cancel
 * button.
 */
function Controls(props: Deletion & { onOpenBackup?: () => void }) {
  const { step, offer, choice, ticked, forever, failed, change, close, run, onOpenBackup } = props;
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const text = (key: string) => translate(`deleteAccount.${key}`);
  const cancel = <ModalBtn look="plain" label={translate("common.cancel")} onPress={close} />;
  const scope = scopeOf(choice);
  // For texts that only tell one from several: "removeCta" or "removeCtaMany". Texts that differ
  // by the full scope use scope instead.
  const many = scope === "Many" ? "Many" : "";

  switch (step) {
    // The active profile stands first, ticked and disabled without an onPress, so it cannot be
    // taken out of the choice. Only the others can be ticked. The way on leads past "pickPrimary"
    // when there are no successors to choose from.
    case "pick":
      return (
        <>
          <View>
            <PickRow
              role="checkbox"
              isPicked
              disabled
              label={offer.active.name}
              sub={text("thisProfile")}
            />
            {offer.others.map(({ slotId, name, isPrimary }) => {
              // A tap builds a new array and leaves the old one untouched: from ["a", "b"],
              // tapping "b" gives ["a"] and tapping "c" gives ["a", "b", "c"].
              const isPicked = ticked.includes(slotId);
              return (
                <PickRow
                  key={slotId}
                  role="checkbox"
                  isPicked={isPicked}
                  label={name}
                  sub={isPrimary ? text("primaryProfile") : undefined}
                  onPress={() =>
                    change({
                      ticked: isPicked
                        ? ticked.filter((one) => one !== slotId)
                        : [...ticked, slotId],
                    })
                  }
                />
              );
            })}
          </View>
          <ModalBtn
            look="danger"
            label={text("continue")}
            onPress={() => change({ step: offer.successors.length > 0 ? "pickPrimary" : "choose" })}
          />
          {cancel}
        </>
      );
    // Exactly one successor can be marked, as newPrimary holds a single slot. While it is null the
    // button stays disabled, so "choose" is not reached from here without a new primary profile.
    case "pickPrimary":
      return (
        <>
          <View role="radiogroup">
            {offer.successors.map(({ slotId, name }) => (
              <PickRow
                key={slotId}
                role="radio"
                isPicked={slotId === choice.newPrimary}
                label={name}
                onPress={() => change({ newPrimary: slotId })}
              />
            ))}
          </View>
          <ModalBtn
            look="danger"
            label={text("continue")}
            disabled={choice.newPrimary === null}
            onPress={() => change({ step: "choose" })}
          />
          {cancel}
        </>
      );
    // The two ways part here: "removeInfo" leads to run(false), "confirm" to run(true). Nothing is
    // started yet in this step.
    case "choose":
      return (
        <>
          <OptionBtn
            label={text("removeOption")}
            sub={text(`removeOptionSub${many}`)}
            onPress={() => change({ step: "removeInfo" })}
          />
          <OptionBtn
            danger
            label={text("foreverOption")}
            sub={text(`foreverOptionSub${scope}`)}
            onPress={() => change({ step: "confirm" })}
          />
          {cancel}
        </>
      );
    case "removeInfo":
      return (
        <>
          {onOpenBackup ? (
            <ModalBtn
              look="plain"
              label={text("makeBackup")}
              onPress={() => {
                // Closed first, so that the dialog does not stay open over what onOpenBackup
                // shows.
                close();
                onOpenBackup();
              }}
            />
          ) : null}
          <ModalBtn look="danger" label={text(`removeCta${many}`)} onPress={() => run(false)} />
          {cancel}
        </>
      );
    case "confirm":
      return (
        <>
          <ModalBtn look="danger" label={text("confirmCta")} onPress={() => run(true)} />
          {cancel}
        </>
      );
    // There is no cancel button, in keeping with the overlay, which ignores requests to close in
    // this step. The polite live region lets a screen reader announce the text without
    // interrupting.
    case "deleting":
      return (
        <View style={styles.waiting}>
          <ActivityIndicator color={t.danger} />
          <AppText t={t} aria-live="polite">
            {text(forever ? "deleting" : "removing")}
          </AppText>
        </View>
      );
    // Retry repeats the same kind of run by passing forever on. The way to "wipeAnyway" appears
    // only after a permanent deletion with at least one entry in failed; after a removal, or an
    // error not tied to a profile, retry and cancel are all there is.
    case "error":
      return (
        <>
          <ModalBtn look="danger" label={translate("common.retry")} onPress={() => run(forever)} />
          {forever && failed.length > 0 ? (
            <ModalBtn
              look="dangerOutline"
              label={text("wipeAnyway")}
              onPress={() => change({ step: "wipeAnyway" })}
            />
          ) : null}
          {cancel}
        </>
      );
    // Starts the same run(false) as an ordinary removal, so the permanent deletion that failed
    // before is not tried again.
    case "wipeAnyway":
      return (
        <>
          <ModalBtn look="danger" label={text("wipeAnyway")} onPress={() => run(false)} />
          {cancel}
        </>
      );
  }
}

const styles = StyleSheet.create({
  card: { width: "100%", maxWidth: 380, maxHeight: "100%", borderWidth: 1 },
  content: { gap: 14, padding: 20 },
  header: { flexDirection: "row", alignItems: "center", gap: 10 },
  title: { flex: 1 },
  waiting: { flexDirection: "row", alignItems: "center", gap: 12, minHeight: 48 },
});
