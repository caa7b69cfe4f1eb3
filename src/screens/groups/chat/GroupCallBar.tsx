/*
 * Shows one of two bars for a group: the controls of the call that the user is in, or an offer to
 * join one that is open. The group call store decides between them, and the offer itself comes
 * from the store of active calls, looked up by group ID. While the first bar is on screen, the
 * call store is told that the call is not minimized. The buttons call the call functions directly,
 * so the bars keep no call state of their own.
 */
import { useEffect } from "react";
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, View } from "react-native";
import { hangupGroupCall, joinGroupCall, toggleGroupCallMute } from "@/calls/group";
import { AppText } from "@/components/AppText";
import { Avatar } from "@/components/Avatar";
import { Icon } from "@/components/Icon";
import { IconButton } from "@/components/IconButton";
import { NewButtons } from "@/components/NewButtons";
import { useIsShown } from "@/components/shown";
import { useMember } from "@/screens/calls/group/member";
import { useCallTime } from "@/screens/calls/useCallTime";
import { useActiveCalls } from "@/store/activeCalls";
import { useGroupCall } from "@/store/groupCall";
import { type ThemePalette, useTheme } from "@/theme";

interface GroupCallBarProps {
  groupId: string;
  /** To the call's own page. */
  onExpand: () => void;
}

/**
 * With six people connected, four avatars are drawn, followed by "+2".
 */
const MAX_BADGES = 4;

/** Under the header of a group's chat: the call that the user is in, or can join. */
export function GroupCallBar({ groupId, onExpand }: GroupCallBarProps) {
  // The group is compared too, so a call in another group does not bring its controls into this
  // chat.
  const isInCall = useGroupCall(
    (s) => s.groupId === groupId && (s.status === "in-call" || s.status === "connecting"),
  );
  const isShown = useIsShown();
  useEffect(() => {
    // Being mounted is not enough: a chat that is not shown must leave the flag alone.
    if (!isShown || !isInCall) return;
    useGroupCall.getState().setMinimized(false);
    // Runs when the chat is hidden or unmounted, and also when the call ends, so the flag is true
    // again after each of these.
    return () => useGroupCall.getState().setMinimized(true);
  }, [isShown, isInCall]);
  return isInCall ? <CurrentCall onExpand={onExpand} /> : <OpenCall groupId={groupId} />;
}

/**
 * Mounted only during a call in this group. It reads the store without a selector and so renders
 * again at every change there.
 */
function CurrentCall({ onExpand }: { onExpand: () => void }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { status, participants, muted, startedAt } = useGroupCall();
  const time = useCallTime(startedAt);
  const isConnecting = status === "connecting";
  // Participants without a connection are left out, so People can say that the user is alone while
  // others are still connecting.
  const connected = participants.filter((one) => one.connected).map(({ orvelId }) => orvelId);
  // The suffix 1a is an alpha byte, 26 of 255 or about a tenth. It works only on a six-digit hex
  // colour.
  return (
    <NewButtons style={[styles.bar, { backgroundColor: `${t.accent}1a`, borderColor: t.divider }]}>
      <View style={[styles.dot, { backgroundColor: isConnecting ? t.warn : t.accent }]} />
      <View style={styles.texts}>
        <AppText t={t} kind="label" color={t.text}>
          {isConnecting ? translate("groupCall.connecting") : `E2EE · ${time}`}
        </AppText>
        {isConnecting ? null : <People t={t} orvelIds={connected} />}
      </View>
      <IconButton
        t={t}
        icon={muted ? "MicOff" : "Mic"}
        label={translate(muted ? "call.unmute" : "call.mute")}
        color={muted ? t.warn : t.text}
        onPress={toggleGroupCallMute}
      />
      <IconButton
        t={t}
        icon="Maximize"
        label={translate("groupCall.expandCall")}
        onPress={onExpand}
      />
      <IconButton
        t={t}
        icon="PhoneOff"
        label={translate("call.hangup")}
        color={t.danger}
        onPress={hangupGroupCall}
      />
    </NewButtons>
  );
}

/** Who can be heard. */
function People({ t, orvelIds }: { t: ThemePalette; orvelIds: readonly string[] }) {
  const { t: translate } = useTranslation();
  if (orvelIds.length === 0) {
    return (
      <AppText t={t} kind="caption">
        {translate("groupCall.alone")}
      </AppText>
    );
  }
  return (
    <View style={styles.people}>
      {orvelIds.slice(0, MAX_BADGES).map((orvelId) => (
        <Badge key={orvelId} t={t} orvelId={orvelId} />
      ))}
      {orvelIds.length > MAX_BADGES ? (
        <AppText t={t} kind="caption">{`+${orvelIds.length - MAX_BADGES}`}</AppText>
      ) : null}
    </View>
  );
}

function Badge({ t, orvelId }: { t: ThemePalette; orvelId: string }) {
  // The default colour applies only where useMember gives undefined. A name of nothing but spaces
  // becomes "?", so the avatar never gets an empty one.
  const { name, color = t.accentDeep } = useMember(orvelId);
  return <Avatar t={t} size={20} name={name.trim() || "?"} color={color} />;
}

function OpenCall({ groupId }: { groupId: string }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const call = useActiveCalls((s) => s.calls[groupId]);
  const ownCallId = useGroupCall((s) => s.callId);
  // The user's own call is left out by its ID, not by its status, so it is not offered as long as
  // the call store holds that ID, even if the status no longer brings up the controls.
  if (!call || call.callId === ownCallId) return null;
  return (
    <Pressable
      role="button"
      aria-label={translate("groupCall.joinBanner")}
      onPress={() => void joinGroupCall(groupId)}
      style={({ pressed }) => [
        styles.bar,
        { backgroundColor: pressed ? t.surface2 : `${t.accent}1a`, borderColor: t.divider },
      ]}
    >
      <Icon name="Mic" size={20} color={t.accent} />
      <View style={styles.texts}>
        <AppText t={t} kind="strong">
          {translate("groupCall.channelActive")}
        </AppText>
        <AppText t={t} kind="label">
          {translate("groupCall.inCallCount", { count: call.participants.length })}
        </AppText>
      </View>
      <AppText t={t} kind="strong" color={t.accent} style={styles.join}>
        {translate("groupCall.join")}
      </AppText>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  bar: {
    flexDirection: "row",
    alignItems: "center",
    gap: 10,
    minHeight: 56,
    paddingVertical: 3,
    paddingLeft: 16,
    paddingRight: 4,
    borderBottomWidth: 1,
  },
  dot: { width: 9, height: 9, borderRadius: 5 },
  texts: { flex: 1, gap: 3 },
  people: { flexDirection: "row", alignItems: "center", gap: 4 },
  join: { paddingHorizontal: 12 },
});
