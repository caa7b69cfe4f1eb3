/*
 * Takes a new PIN on a full page and stores it once it has been typed the same way twice. `Numpad`
 * fills `entry`; at six digits an effect waits briefly, then either keeps them as `first` or
 * compares them with it. Matching entries go to `choosePin`, which stores the PIN or gives the key
 * of a text that says why not. After a refusal or a mismatch both entries start again from
 * nothing.
 */
import { type ReactNode, useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { StyleSheet, useWindowDimensions, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { AppText, type TextKind } from "@/components/AppText";
import { IconButton } from "@/components/IconButton";
import { ScrollView } from "@/components/lists";
import { Modal } from "@/components/Modal";
import { TopBar } from "@/components/TopBar";
import { useTheme } from "@/theme";
import { Numpad } from "../Numpad";
import { PinDots } from "../PinDots";
import { useLowWindow } from "../useLowWindow";
import { choosePin } from "./choosePin";

/**
 * Has to equal the number of dots in `PinDots`, so that the row is full just when the check
 * begins.
 */
const PIN_LENGTH = 6;
/** Lets the last dot be seen. */
const CHECK_DELAY_MS = 180;

interface PinSheetProps {
  visible: boolean;
  title: string;
  onClose: () => void;
  /** Once the PIN has been stored. */
  onSet: () => void;
}

/** Asks twice for a new PIN. */
export function PinSheet({ visible, title, onClose, onSet }: PinSheetProps) {
  const { t } = useTheme();
  const { top, bottom } = useSafeAreaInsets();
  // `Entry` is mounted only while the sheet is visible, so closing it discards the digits and the
  // next opening starts at the first prompt.
  return (
    <Modal statusBarTranslucent visible={visible} animationType="slide" onRequestClose={onClose}>
      <View
        style={[styles.page, { paddingTop: top, paddingBottom: bottom, backgroundColor: t.bg }]}
      >
        {visible ? <Entry title={title} onClose={onClose} onSet={onSet} /> : null}
      </View>
    </Modal>
  );
}

const useEnlargedText = (): boolean => useWindowDimensions().fontScale > 1;

function Entry({ title, onClose, onSet }: Omit<PinSheetProps, "visible">) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const isLow = useLowWindow();
  const isEnlarged = useEnlargedText();
  // Null while the PIN is typed for the first time. It also picks the prompt.
  const [first, setFirst] = useState<string | null>(null);
  const [entry, setEntry] = useState("");
  /** The last one, or the likeliest. */
  const [error, setError] = useState("lockConfig.pinMismatch");
  const [isRefused, setRefused] = useState(false);
  const [shakes, setShakes] = useState(0);

  // Runs again when `onSet` changes too. A caller should keep that function stable, or a render
  // during the check would restart it with the same digits.
  useEffect(() => {
    if (entry.length < PIN_LENGTH) return;
    let isWanted = true;
    // `shakes` only grows, since `PinDots` reacts to the change and not to the value.
    const startOver = (key: string) => {
      setError(key);
      setRefused(true);
      setShakes((before) => before + 1);
      setFirst(null);
      setEntry("");
    };
    const take = async () => {
      if (first === null) {
        // Both updates arrive in one render. The effect then sees an empty entry and returns until
        // six digits stand again.
        setFirst(entry);
        setEntry("");
      } else if (entry !== first) startOver("lockConfig.pinMismatch");
      else {
        const refusal = await choosePin(entry);
        // The sheet may have been closed while the PIN was being stored; its result must not call
        // `onSet` then.
        if (!isWanted) return;
        if (refusal) startOver(refusal);
        else onSet();
      }
    };
    const timer = setTimeout(() => void take(), CHECK_DELAY_MS);
    return () => {
      isWanted = false;
      clearTimeout(timer);
    };
  }, [entry, first, onSet]);

  const advice = (
    <AppText t={t} kind="secondary" style={styles.note}>
      {translate("lockConfig.forgottenPin")}
    </AppText>
  );
  return (
    <>
      <TopBar
        t={t}
        title={title}
        left={<IconButton t={t} icon="X" label={translate("common.cancel")} onPress={onClose} />}
      />
      <ScrollView contentContainerStyle={[styles.content, isLow && styles.contentLow]}>
        <Place kind="heading" text={translate("lockConfig.enterPinPrompt")}>
          <AppText t={t} kind="heading" style={styles.centred}>
            {translate(
              first === null ? "lockConfig.enterPinPrompt" : "lockConfig.confirmPinPrompt",
            )}
          </AppText>
        </Place>
        <PinDots t={t} count={entry.length} shakes={shakes} />
        <Place text={translate(error)}>
          {isRefused ? (
            <AppText t={t} role="alert" color={t.danger} style={styles.note}>
              {translate(error)}
            </AppText>
          ) : (
            !isEnlarged && advice
          )}
        </Place>
        <Numpad
          t={t}
          onDigit={(digit) => {
            // A full entry takes no more digits, so a quick seventh tap can't alter what is being
            // checked. Working from `before` keeps fast taps from overwriting each other.
            setEntry((before) => (before.length < PIN_LENGTH ? before + digit : before));
            setRefused(false);
          }}
          onDelete={() => {
            // Deleting is also blocked at six digits, for the same reason.
            setEntry((before) => (before.length < PIN_LENGTH ? before.slice(0, -1) : before));
            setRefused(false);
          }}
        />
        {isEnlarged ? advice : null}
      </ScrollView>
    </>
  );
}

interface PlaceProps {
  text: string;
  kind?: TextKind;
  children: ReactNode;
}

/** As high as `text`, whatever it shows: enlarged, one text has more lines than another, and the keys would jump. */
function Place({ text, kind, children }: PlaceProps) {
  const { t } = useTheme();
  // At normal size the fixed `minHeight` of the note is enough. Enlarged, an invisible copy of
  // `text` sets the height and the children lie over it.
  if (!useEnlargedText()) return children;
  return (
    <View style={styles.place}>
      <View aria-hidden style={styles.unseen}>
        <AppText t={t} kind={kind} style={styles.centred}>
          {text}
        </AppText>
      </View>
      <View style={StyleSheet.absoluteFill}>{children}</View>
    </View>
  );
}

const styles = StyleSheet.create({
  page: { flex: 1 },
  content: { flexGrow: 1, alignItems: "center", justifyContent: "center", gap: 22, padding: 24 },
  contentLow: { gap: 10, paddingVertical: 8 },
  centred: { textAlign: "center" },
  place: { alignSelf: "stretch" },
  unseen: { opacity: 0 },
  note: { minHeight: 60, textAlign: "center" }, // three lines, or the keys would jump
});
