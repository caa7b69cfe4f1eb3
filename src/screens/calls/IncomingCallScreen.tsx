/*
 * Draws the page of a ringing one-to-one call and offers to accept it, decline it or decline with
 * a short message. The call store gives the peer and the kind of call, and `useCaller` turns the
 * peer into a name and a picture. The buttons do not call the props themselves: `useRinging` takes
 * these and returns the actions that the buttons run. The quick replies wait in a sheet that opens
 * over the page.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { BottomSheet } from "@/components/BottomSheet";
import { Icon } from "@/components/Icon";
import { ScrollView } from "@/components/lists";
import { useCall } from "@/store/call";
import { VAULT_DARK as t } from "@/theme";
import { CallButton } from "./CallButton";
import { CallerAvatar } from "./CallerAvatar";
import { useCaller } from "./caller";
import { RingingPage } from "./incoming/RingingPage";
import { useRinging } from "./incoming/useRinging";

interface IncomingCallScreenProps {
  onAccept: () => void;
  onReject: () => void;
}

/**
 * Translation keys from `incomingCall.quickReply1` to `incomingCall.quickReply5`. Another reply
 * needs its number here and a text under that key in the translations.
 */
const QUICK_REPLIES = [1, 2, 3, 4, 5].map((number) => `incomingCall.quickReply${number}`);

/** Somebody calls. */
export function IncomingCallScreen({ onAccept, onReject }: IncomingCallScreenProps) {
  const { t: translate } = useTranslation();
  const peer = useCall((s) => s.peer);
  const isVideo = useCall((s) => s.media === "video");
  const caller = useCaller(peer);
  const { contact, name, isBareId } = caller;
  // Buttons must use these three and not `onAccept` or `onReject`, or they would pass by what the
  // hook does around an answer.
  const { accept, decline, replyAndDecline } = useRinging({ onAccept, onReject });
  const [isReplying, setReplying] = useState(false);
  // A caller without a contact has no colour of their own and gets the accent.
  const color = contact?.color ?? t.accent;

  return (
    <>
      <RingingPage
        color={color}
        picture={<CallerAvatar caller={caller} size={132} />}
        name={name}
        isBareId={isBareId}
        lines={[`${translate(isVideo ? "call.video" : "call.audio")} · CURVE25519 · SRTP`]}
        below={contact?.verified ? <Verified /> : null}
        buttons={
          <>
            <CallButton
              t={t}
              icon="Phone"
              isHangup
              size={70}
              color={t.danger}
              label={translate("incomingCall.decline")}
              onPress={decline}
            />
            <CallButton
              t={t}
              icon="Chat"
              size={50}
              label={translate("incomingCall.reply")}
              onPress={() => setReplying(true)}
            />
            <CallButton
              t={t}
              icon="Phone"
              size={70}
              color={t.accent}
              label={translate("incomingCall.accept")}
              onPress={accept}
            />
          </>
        }
      />
      <BottomSheet
        t={t}
        visible={isReplying}
        title={translate("incomingCall.replyAndReject")}
        onClose={() => setReplying(false)}
      >
        <ScrollView style={styles.replies}>
          {QUICK_REPLIES.map((key) => (
            <Pressable
              key={key}
              role="button"
              onPress={() => {
                // The sheet closes at once and does not wait for the message to go out. What is
                // handed on is the translated sentence, not its key, for that is what the other
                // one reads.
                setReplying(false);
                void replyAndDecline(translate(key));
              }}
              style={({ pressed }) => [styles.reply, pressed && { backgroundColor: t.surface2 }]}
            >
              <AppText t={t}>{translate(key)}</AppText>
            </Pressable>
          ))}
        </ScrollView>
      </BottomSheet>
    </>
  );
}

/**
 * Stands under the name only if the contact is marked as verified. A caller who is not among the
 * contacts has no such mark, so nothing is shown for them.
 */
function Verified() {
  const { t: translate } = useTranslation();
  return (
    <View style={styles.verified}>
      <Icon name="Check" size={16} color={t.accent} />
      <AppText t={t} kind="secondary" color={t.accent}>
        {translate("incomingCall.verified")}
      </AppText>
    </View>
  );
}

const styles = StyleSheet.create({
  verified: { flexDirection: "row", alignItems: "center", gap: 6 },
  replies: { flexGrow: 0, marginHorizontal: -20 },
  reply: { minHeight: 52, justifyContent: "center", paddingHorizontal: 20, paddingVertical: 10 },
});
