/*
 * Tells the user that the relay can't be reached, and adds what is known about it: the answer of a
 * probe and, if there is one, the reason why registration failed. The probe starts by itself when
 * the screen appears and fills the relay's row. The retry button only calls the parent's onRetry;
 * it doesn't repeat the probe here.
 */
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, View } from "react-native";
import Svg, { Circle, Line, Path } from "react-native-svg";
import { AppText } from "@/components/AppText";
import { PrimaryButton } from "@/components/PrimaryButton";
import { Told } from "@/components/Told";
import { themedAlert } from "@/components/themedAlert";
import {
  useFailureToTell,
  useRegistrationFailure,
} from "@/screens/identity/useRegistrationFailure";
import { type ThemePalette, useTheme } from "@/theme";
import { Notice } from "./Notice";
import { type RelayProbe, useRelayProbe } from "./useRelayProbe";

/** No relay can be reached. What is written goes out once one can. */
export function NetworkErrorScreen({ onRetry }: { onRetry: () => void }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const probe = useRelayProbe();
  // Only explains: the dialog's one button has no handler, so nothing is switched or sent.
  const explain = () =>
    themedAlert(
      translate("networkError.emergencyRelayTitle"),
      translate("networkError.emergencyRelayDesc"),
      [{ text: translate("networkError.understood") }],
    );
  // useFailureToTell is a hook although it is called inside the markup, so it must not be moved
  // into a condition. Told stays in place even when RegistrationFailure inside it draws nothing.
  return (
    <Notice
      status={{ text: translate("networkError.status"), color: t.warn }}
      picture={<NoWay t={t} />}
      title={translate("networkError.title")}
      texts={[translate("networkError.desc")]}
    >
      <Told words={useFailureToTell()}>
        <RegistrationFailure t={t} />
      </Told>
      <View style={[styles.relays, { borderColor: t.border, backgroundColor: t.surface }]}>
        <RelayRow t={t} label={translate("networkError.relayLabel")} {...probe} last />
      </View>
      <PrimaryButton t={t} label={translate("networkError.retryBtn")} onPress={onRetry} />
      <Pressable role="button" onPress={explain} style={styles.explain}>
        <AppText t={t} kind="label" style={styles.centred}>
          {translate("networkError.emergencyRelay")}
        </AppText>
      </Pressable>
    </Notice>
  );
}

/**
 * Fetches the reason itself, so the parent needs no condition; without a reason it leaves no empty
 * box behind.
 */
function RegistrationFailure({ t }: { t: ThemePalette }) {
  const { t: translate } = useTranslation();
  const reason = useRegistrationFailure();
  if (!reason) return null;
  return (
    <View role="alert" style={[styles.failure, { borderColor: t.danger }]}>
      <AppText t={t} kind="label" color={t.danger}>
        {translate("home.registrationFailed")}
      </AppText>
      <AppText t={t} kind="secondary">
        {reason}
      </AppText>
    </View>
  );
}

/**
 * Takes in the probe's fields, so that its result can be spread straight into the row.
 */
interface RelayRowProps extends RelayProbe {
  t: ThemePalette;
  label: string;
  last: boolean;
}

const colorOf = (t: ThemePalette, state: RelayProbe["state"]): string =>
  ({ down: t.danger, up: t.accent, probing: t.warn })[state];

/**
 * `as const` keeps each key as a literal type rather than any string, so translate can be given
 * exactly these.
 */
const STATE_TEXTS = {
  down: "networkError.relayDown",
  up: "networkError.relayUp",
  probing: "networkError.relayProbing",
} as const;

/**
 * The state gives the colour and the first words, the detail follows them. A relay that answers
 * with 503 has the state "down" and the detail "http 503", drawn in the danger colour.
 */
function RelayRow({ t, label, state, detail, last }: RelayRowProps) {
  const { t: translate } = useTranslation();
  const color = colorOf(t, state);
  return (
    <View style={[styles.relay, !last && { borderBottomWidth: 1, borderBottomColor: t.divider }]}>
      <View style={[styles.dot, { backgroundColor: color }]} />
      <AppText t={t} kind="mono" style={[styles.small, styles.name]}>
        {label}
      </AppText>
      <AppText t={t} kind="mono" color={color} style={styles.small}>
        {`${translate(STATE_TEXTS[state])} · ${detail}`}
      </AppText>
    </View>
  );
}

/** A relay that can't be reached. */
function NoWay({ t }: { t: ThemePalette }) {
  // Hidden from screen readers, as the title and text say the same. The hexagon is centred on
  // 56,56 and the stroke runs through that point from 34,78 to 78,34. The ring reaches 54.75 from
  // the centre, with half its stroke, and so isn't cut off at 56.
  return (
    <Svg aria-hidden width={112} height={112} viewBox="0 0 112 112">
      <Circle
        cx={56}
        cy={56}
        r={54}
        stroke={t.borderStrong}
        strokeWidth={1.5}
        strokeDasharray="4 6"
        fill="none"
      />
      <Path
        d="M56 26 82 41V71L56 86 30 71V41Z"
        stroke={t.warn}
        strokeWidth={2.4}
        strokeLinejoin="round"
        fill="none"
      />
      <Line x1={34} y1={78} x2={78} y2={34} stroke={t.danger} strokeWidth={2.4} />
    </Svg>
  );
}

/**
 * The negative margin on `explain` takes back part of Notice's gap of 28, which leaves 12 below
 * the retry button, while the minimum height keeps the link easy to tap.
 */
const styles = StyleSheet.create({
  failure: { alignSelf: "stretch", gap: 8, padding: 14, borderWidth: 1, borderRadius: 8 },
  relays: { alignSelf: "stretch", borderWidth: 1, borderRadius: 14 },
  relay: { flexDirection: "row", alignItems: "center", gap: 10, padding: 14 },
  dot: { width: 7, height: 7, borderRadius: 4 },
  small: { fontSize: 12, lineHeight: 17 },
  name: { flex: 1 },
  explain: { minHeight: 48, justifyContent: "center", marginTop: -16 },
  centred: { textAlign: "center" },
});
