import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { AppText } from "@/components/AppText";
import { IconButton } from "@/components/IconButton";
import { ScrollView } from "@/components/lists";
import { Modal } from "@/components/Modal";
import { TopBar } from "@/components/TopBar";
import { useOpening } from "@/components/useOpening";
import { useTheme } from "@/theme";
import { Numpad } from "../Numpad";
import { PinDots } from "../PinDots";
import { useLowWindow } from "../useLowWindow";
import { choosePin } from "./choosePin";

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
export function PinSheet({ visible: isWanted, title, onClose, onSet }: PinSheetProps) {
  const visible = useOpening(isWanted); // the present PIN is checked first
  const { t } = useTheme();
  const { top, bottom } = useSafeAreaInsets();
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

function Entry({ title, onClose, onSet }: Omit<PinSheetProps, "visible">) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const isLow = useLowWindow();
  const [first, setFirst] = useState<string | null>(null);
  const [entry, setEntry] = useState("");
  const [error, setError] = useState("");
  const [shakes, setShakes] = useState(0);

  useEffect(() => {
    if (entry.length < PIN_LENGTH) return;
    let isWanted = true;
    const startOver = (key: string) => {
      setError(translate(key));
      setShakes((before) => before + 1);
      setFirst(null);
      setEntry("");
    };
    const take = async () => {
      if (first === null) {
        setFirst(entry);
        setEntry("");
      } else if (entry !== first) startOver("lockConfig.pinMismatch");
      else {
        const refusal = await choosePin(entry);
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
  }, [entry, first, onSet, translate]);

  return (
    <>
      <TopBar
        t={t}
        title={title}
        left={<IconButton t={t} icon="X" label={translate("common.cancel")} onPress={onClose} />}
      />
      <ScrollView contentContainerStyle={[styles.content, isLow && styles.contentLow]}>
        <AppText t={t} kind="heading" style={styles.centred}>
          {translate(first === null ? "lockConfig.enterPinPrompt" : "lockConfig.confirmPinPrompt")}
        </AppText>
        <PinDots t={t} count={entry.length} shakes={shakes} />
        {error ? (
          <AppText t={t} role="alert" color={t.danger} style={styles.note}>
            {error}
          </AppText>
        ) : (
          <AppText t={t} kind="secondary" style={styles.note}>
            {translate("lockConfig.forgottenPin")}
          </AppText>
        )}
        <Numpad
          t={t}
          onDigit={(digit) => {
            setEntry((before) => (before.length < PIN_LENGTH ? before + digit : before));
            setError("");
          }}
          onDelete={() => {
            setEntry((before) => (before.length < PIN_LENGTH ? before.slice(0, -1) : before));
            setError("");
          }}
        />
      </ScrollView>
    </>
  );
}

const styles = StyleSheet.create({
  page: { flex: 1 },
  content: { flexGrow: 1, alignItems: "center", justifyContent: "center", gap: 22, padding: 24 },
  contentLow: { gap: 10, paddingVertical: 8 },
  centred: { textAlign: "center" },
  note: { minHeight: 60, textAlign: "center" }, // three lines, or the keys would jump
});
