import { StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { useIsShown } from "@/components/shown";
import { CodeReader } from "@/platform/camera";
import { VAULT_DARK } from "@/theme";

interface CodeScannerProps {
  onCode: (text: string) => void;
  /** Side of the frame in the middle. */
  size: number;
  /** Under the frame. */
  note?: string | null;
  /** What was read is no use here. */
  isWrong?: boolean;
}

/** What the camera sees, with a frame to hold a code into. */
export function CodeScanner({ onCode, size, note, isWrong = false }: CodeScannerProps) {
  const t = VAULT_DARK; // a dark page in both palettes
  const isShown = useIsShown(); // whoever finds the phone locked could hold a code to it
  return (
    <View style={styles.scanner}>
      {isShown ? <CodeReader onCode={onCode} /> : null}
      <View style={styles.overlay}>
        <View
          style={[
            styles.frame,
            { width: size, height: size, borderColor: isWrong ? t.danger : t.accent },
          ]}
        />
      </View>
      {note ? (
        <View style={[styles.note, { marginTop: size / 2 + 16 }]}>
          <AppText kind="label" t={t} color="#ffffff" aria-live="polite" style={styles.text}>
            {note}
          </AppText>
        </View>
      ) : null}
    </View>
  );
}

/** On the picture, which can have any colour. */
export const SHADE = "rgba(0,0,0,0.4)";

const styles = StyleSheet.create({
  scanner: { flex: 1, backgroundColor: "#000000", overflow: "hidden" },
  overlay: {
    ...StyleSheet.absoluteFill,
    alignItems: "center",
    justifyContent: "center",
    pointerEvents: "none",
  },
  frame: { borderWidth: 2, borderRadius: 12 },
  note: {
    position: "absolute",
    top: "50%",
    left: 24,
    right: 24,
    alignItems: "center",
    pointerEvents: "none",
  },
  text: {
    paddingHorizontal: 12,
    paddingVertical: 6,
    borderRadius: 8,
    backgroundColor: SHADE,
    textAlign: "center",
  },
});
