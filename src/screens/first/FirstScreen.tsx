/*
 * Leads from a phone without an identity to a conversation. The identity store decides what is
 * shown: nothing extra until it is hydrated, then a button to create an identity, and once there
 * is one, the own ID with the conversation below. Creating goes through the store too, so the page
 * changes by itself when the identity appears, with no callback between the components.
 */
import { useState } from "react";
import { StyleSheet, Text, View } from "react-native";
import { OrvelWord } from "@/components/OrvelWord";
import { PrimaryButton } from "@/components/PrimaryButton";
import { useConnection } from "@/store/connection";
import { useIdentity } from "@/store/identity";
import { useTheme } from "@/theme";
import { Conversation } from "./Conversation";

/** A plain page on which two phones talk. The real screens take its place. */
export function FirstScreen() {
  const { t } = useTheme();
  const identity = useIdentity((s) => s.identity);
  // Tells "not read yet" from "there is none". Without it, someone who has an identity would see
  // the button to create one for a moment at each start.
  const hydrated = useIdentity((s) => s.hydrated);
  // Shown below either branch, so a failure to create an identity appears under the button that
  // caused it.
  const error = useIdentity((s) => s.error);

  return (
    <View style={styles.page}>
      <OrvelWord t={t} size={26} />
      {identity ? (
        <>
          <OwnId orvelId={identity.orvelId} />
          <Conversation identity={identity} />
        </>
      ) : (
        hydrated && <CreateIdentity />
      )}
      {error ? <Text style={{ color: t.danger, fontFamily: t.font }}>{error}</Text> : null}
    </View>
  );
}

function CreateIdentity() {
  const { t } = useTheme();
  const generate = useIdentity((s) => s.generate);
  const [busy, setBusy] = useState(false);
  // Busy disables the button, so a second press can't start another identity while the first is
  // being made. The rejection is swallowed before busy is reset, which lets the button come back
  // after a failure as well.
  const create = async () => {
    setBusy(true);
    await generate().catch(() => {}); // the store keeps the reason
    setBusy(false);
  };
  return (
    <View style={styles.welcome}>
      <Text style={[styles.text, { color: t.textDim, fontFamily: t.font }]}>
        Your identity is made on this phone. No number, no address, no name.
      </Text>
      <PrimaryButton t={t} label="Create identity" onPress={create} disabled={busy} />
    </View>
  );
}

/**
 * Needs an entry for each value `publishStatus` can take, because the text is looked up by it
 * directly and there is no fallback.
 */
const PUBLISH_TEXTS = {
  unknown: "Not registered yet",
  publishing: "Registering …",
  published: "Registered",
  failed: "Not registered: the relay can't be reached",
} as const;

function OwnId({ orvelId }: { orvelId: string }) {
  const { t } = useTheme();
  const publishStatus = useIdentity((s) => s.publishStatus);
  const online = useConnection((s) => s.online);
  // Two separate facts in one line: whether the ID is registered and whether there is a connection
  // now. A registered phone that lost its network reads "Registered · offline".
  const state = `${PUBLISH_TEXTS[publishStatus]} · ${online ? "online" : "offline"}`;
  return (
    <View style={[styles.card, { backgroundColor: t.surface }]}>
      <Text style={[styles.label, { color: t.textDim, fontFamily: t.font }]}>Your Orvel ID</Text>
      <Text
        selectable
        testID="own-id"
        style={[styles.id, { color: t.accent, fontFamily: t.fontMono }]}
      >
        {orvelId}
      </Text>
      <Text testID="state" style={[styles.label, { color: t.textDim, fontFamily: t.font }]}>
        {state}
      </Text>
    </View>
  );
}

const styles = StyleSheet.create({
  page: { flex: 1, padding: 20, gap: 16 },
  welcome: { flex: 1, justifyContent: "center", gap: 24 },
  text: { fontSize: 17, lineHeight: 25 },
  card: { padding: 16, borderRadius: 16, gap: 6 },
  label: { fontSize: 13 },
  id: { fontSize: 24 },
});
