/*
 * Draws the cards for an invitation to a group and for a request to join one. Both look the group
 * up in the store by its id, so what they offer follows the stored group and not the message: an
 * answer, a finished state, or a line saying why there is nothing to press. Incoming ones share
 * `GroupCard` as their frame, and their buttons run through `useBusy`, which disables them while
 * an answer is under way. An own join request is only a pill without buttons.
 */
import { type ReactNode, useState } from "react";
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { ButtonRow } from "@/components/ButtonRow";
import { GhostButton } from "@/components/GhostButton";
import { Icon } from "@/components/Icon";
import { HoldContext } from "@/components/MessageButton";
import { PrimaryButton } from "@/components/PrimaryButton";
import { alertAfterWait } from "@/components/themedAlert";
import { useGroupRights } from "@/screens/groups/admin/useGroupRights";
import { useContacts } from "@/store/contacts";
import { useGroups } from "@/store/groups";
import type { ThemePalette } from "@/theme";
import type { Group } from "@/types/group";
import { timeOfDay } from "./dayLabel";
import { type BubbleContext, shapeOf } from "./Frame";

interface GroupInviteBubbleProps {
  context: BubbleContext;
  groupId: string;
}

export function GroupInviteBubble({ context, groupId }: GroupInviteBubbleProps) {
  const { t, m } = context;
  const { t: translate } = useTranslation();
  // Selected from the store, so the card redraws by itself when the group stops being pending or
  // disappears.
  const group = useGroups((s) => s.groups.find(({ id }) => id === groupId));
  // Without a contact name the first eight characters of the chat id stand in: "ABC-DEFG-HJKM"
  // becomes "ABC-DEFG".
  const name = useContacts((s) => s.get(m.chatId)?.name) ?? m.chatId.slice(0, 8);
  const { isBusy, run } = useBusy();
  const { acceptGroupInvite, leaveGroup } = useGroups.getState();
  const title = translate("chat.groupInviteLabel");
  // This return has to stay below the hooks, which React needs in the same order on every render.
  if (!group) {
    return <GroupCard context={context} title={title} text={translate("chat.groupInviteGone")} />;
  }
  // Makes a press handler out of a store action. Both buttons share one `run`, so accepting also
  // blocks declining. A failure shows no message here: the catch keeps the rejection from going
  // unhandled, and the buttons come back for another try.
  const answer = (work: (id: string) => Promise<void>) => () =>
    void run(() => work(groupId)).catch(() => {});
  return (
    <GroupCard
      context={context}
      title={title}
      text={translate("chat.groupInviteIncoming", { name, group: group.name })}
    >
      {group.pending ? (
        <ButtonRow>
          <PrimaryButton
            t={t}
            label={translate("chat.groupInviteAccept")}
            disabled={isBusy}
            onPress={answer(acceptGroupInvite)}
          />
          <GhostButton
            t={t}
            label={translate("chat.groupInviteDecline")}
            disabled={isBusy}
            onPress={answer(leaveGroup)}
          />
        </ButtonRow>
      ) : (
        <Done t={t} text={translate("chat.groupInviteJoined")} />
      )}
    </GroupCard>
  );
}

interface JoinRequestBubbleProps {
  context: BubbleContext;
  groupId: string;
  /** As the request says. */
  groupName: string;
}

export function JoinRequestBubble({ context, groupId, groupName }: JoinRequestBubbleProps) {
  // `ground` colours the pill, which has no bubble behind it; the answer inside the card gets
  // `context.t` instead.
  const { ground: t, m, me } = context;
  const { t: translate } = useTranslation();
  const known = useGroups((s) => s.groups.find(({ id }) => id === groupId));
  // The name in the store wins over the one in the request, which is the requester's word and
  // serves only while the group is unknown here.
  const group = known?.name ?? groupName;
  const name = useContacts((s) => s.get(m.chatId)?.name) ?? m.chatId;
  if (me) {
    return (
      <View testID="message" style={[styles.pill, { borderColor: t.border }]}>
        <Icon name="Users" size={14} color={t.textDim} />
        <AppText t={t} kind="secondary" style={styles.shrink}>
          {translate("chat.joinRequestSentCard", { group })}
        </AppText>
        <AppText t={t} kind="caption" style={styles.time}>
          {timeOfDay(m.createdAt)}
        </AppText>
      </View>
    );
  }
  // An unknown group gets the note in place of an answer, as there are no members or rights to
  // check it against.
  return (
    <GroupCard
      context={context}
      title={translate("chat.joinRequestLabel")}
      text={translate("chat.joinRequestIncoming", { name, group })}
      note={known ? undefined : translate("chat.joinRequestUnknownGroup")}
    >
      {known ? <JoinRequestAnswer t={context.t} group={known} requesterId={m.chatId} /> : null}
    </GroupCard>
  );
}

interface JoinRequestAnswerProps {
  t: ThemePalette;
  group: Group;
  requesterId: string;
}

/**
 * Shows one of three things: that the requester is in, that this user may not add anybody, or the
 * button that adds them.
 */
function JoinRequestAnswer({ t, group, requesterId }: JoinRequestAnswerProps) {
  const { t: translate } = useTranslation();
  const { mayAdd } = useGroupRights(group);
  const { isBusy, run } = useBusy();
  const add = () => {
    // Prepared when the button is pressed, before the wait begins, and used only if adding fails.
    const tell = alertAfterWait();
    // `run` passes the error on after its `finally`, so the button is already being released when
    // the alert is asked for.
    return run(() => useGroups.getState().addMember(group.id, requesterId)).catch(() =>
      tell(translate("chat.joinRequestErrorTitle"), translate("chat.joinRequestErrorDesc")),
    );
  };
  // Comes before the check of rights, so that members who may not add anybody still see that the
  // request is settled. It also replaces the button once the store lists the new member.
  if (group.members.includes(requesterId)) {
    return <Done t={t} text={translate("chat.joinRequestAdded")} />;
  }
  if (!mayAdd)
    return (
      <AppText t={t} kind="caption">
        {translate("chat.joinRequestNotAdmin")}
      </AppText>
    );
  return (
    <PrimaryButton
      t={t}
      label={translate(isBusy ? "chat.joinRequestAdding" : "chat.joinRequestAdd")}
      disabled={isBusy}
      onPress={() => void add()}
    />
  );
}

/** One answer at a time. */
function useBusy() {
  // Belongs to the component that calls the hook: two cards in a chat don't block each other.
  const [isBusy, setBusy] = useState(false);
  const run = async (work: () => Promise<void>) => {
    // A call during a running answer is dropped, not queued, and resolves without having done
    // anything.
    if (isBusy) return;
    setBusy(true);
    try {
      await work();
    } finally {
      // Runs after a failure too, or the buttons would stay disabled for good. The error itself
      // still reaches the caller, who has to catch it.
      setBusy(false);
    }
  };
  return { isBusy, run };
}

const Done = ({ t, text }: { t: ThemePalette; text: string }) => (
  <View style={styles.title}>
    <Icon name="Check" size={16} color={t.accent} />
    <AppText t={t} kind="secondary" color={t.accent} style={styles.shrink}>
      {text}
    </AppText>
  </View>
);

interface GroupCardProps {
  context: BubbleContext;
  title: string;
  text: string;
  note?: string;
  /** What can be answered. */
  children?: ReactNode;
}

/** It has no menu that a resting finger could open. */
const ignoreHold = (): void => {};

/** Always on the left, whoever wrote it. */
function GroupCard({ context: { t, m }, title, text, note, children }: GroupCardProps) {
  // The card keeps the incoming shape and ink even for an own message, so the two must be changed
  // together to stay readable.
  const ink = t.bubbleInText;
  return (
    <View testID="message" style={[styles.card, shapeOf({ t, me: false })]}>
      <View style={styles.title}>
        <Icon name="Users" size={16} color={t.accent} />
        <AppText t={t} kind="label" color={t.accent} style={styles.capitals}>
          {title}
        </AppText>
      </View>
      <AppText t={t} kind="secondary" color={ink}>
        {text}
      </AppText>
      {note ? (
        <AppText t={t} kind="caption">
          {note}
        </AppText>
      ) : null}
      <HoldContext value={ignoreHold}>{children}</HoldContext>
      <AppText t={t} kind="caption">
        {timeOfDay(m.createdAt)}
      </AppText>
    </View>
  );
}

/**
 * In the pill the text may shrink and the time may not, so a long group name gives way before the
 * clock time is squeezed.
 */
const styles = StyleSheet.create({
  card: { alignSelf: "flex-start", width: 260, gap: 6, padding: 12 },
  title: { flexDirection: "row", alignItems: "center", gap: 8 },
  capitals: { textTransform: "uppercase" },
  pill: {
    flexDirection: "row",
    alignSelf: "center",
    alignItems: "center",
    gap: 8,
    maxWidth: "90%",
    paddingHorizontal: 14,
    paddingVertical: 7,
    borderWidth: 1,
    borderRadius: 18,
  },
  shrink: { flexShrink: 1 },
  time: { flexShrink: 0 },
});
