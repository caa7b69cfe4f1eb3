/*
 * Builds the menu for one message: a row of quick reactions on top and below it a list of actions,
 * both handed to `FloatingMenu`. Which actions appear follows from the props: an action whose
 * handler is undefined leaves no entry. The component keeps no state about the message, so
 * `starred` and `pinned` decide label and colour anew on each draw, and the work itself is done by
 * the caller's handlers.
 */
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, Text, View } from "react-native";
import { FloatingMenu, type FloatingMenuItem } from "@/components/FloatingMenu";
import { Icon } from "@/components/Icon";
import type { IconName } from "@/components/icons";
import { useOnePress } from "@/components/useOnePress";
import { copySensitiveText } from "@/platform/clipboard/copying";
import { useTheme } from "@/theme";

const QUICK_REACTIONS = ["👍", "❤️", "😂", "😮", "😢", "🙏"] as const;

interface MessageActionsSheetProps {
  visible: boolean;
  /** To be copied; empty where it can't be. */
  body: string;
  starred: boolean;
  pinned: boolean;
  canDelete: boolean;
  onClose: () => void;
  onReply?: () => void;
  /** Missing for what can't be sent again as people see it. */
  onForward?: () => void;
  onStar: () => void;
  onDelete: () => void;
  onReact: (emoji: string) => void;
  onPin?: () => void;
  onDeleteForAll?: () => void;
  onCopy?: () => void;
  onRetrySend?: () => void;
}

/** What can be done with one message. */
export function MessageActionsSheet(props: MessageActionsSheetProps) {
  const { visible, body, starred, pinned, canDelete, onClose, onReact, onCopy } = props;
  const { t } = useTheme();
  const pressOnce = useOnePress();
  const { t: translate } = useTranslation();

  // Returns a list of one entry or none, so that the calls below can be spread into `items`
  // without gaps or undefined entries. The colour also decides `danger`: passing `t.danger` is
  // what marks an entry as destructive, so there is no separate flag to keep in step.
  const item = (
    key: string,
    icon: IconName,
    label: string,
    onPress: (() => void) | undefined,
    color = t.textDim,
  ): FloatingMenuItem[] =>
    onPress
      ? [
          {
            key,
            icon: <Icon name={icon} size={20} color={color} />,
            label: translate(label),
            danger: color === t.danger,
            onPress,
          },
        ]
      : [];
  // The copying isn't waited for: `onCopy` is called at once, and a rejected promise is swallowed
  // here so that it doesn't surface as an unhandled rejection.
  const copy = () => {
    copySensitiveText(body).catch(() => {});
    onCopy?.();
  };
  // The order here is the order handed to the menu. An empty `body` turns the copy handler into
  // undefined and so drops that entry. `canDelete` governs both ways of deleting, but the second
  // also needs its handler: with `canDelete` true and no `onDeleteForAll`, only the plain delete
  // is listed.
  const items = [
    ...item("retrySend", "Rotate", "chat.retrySend", props.onRetrySend, t.accent),
    ...item("reply", "Reply", "messageActions.reply", props.onReply),
    ...item("forward", "Forward", "messageActions.forward", props.onForward),
    ...item("copy", "Copy", "messageActions.copy", body ? copy : undefined),
    ...item(
      "star",
      "Star",
      starred ? "messageActions.unstar" : "messageActions.star",
      props.onStar,
      starred ? t.accent : t.textDim,
    ),
    ...item(
      "pin",
      "Pin",
      pinned ? "messageActions.unpin" : "messageActions.pin",
      props.onPin,
      pinned ? t.accent : t.textDim,
    ),
    ...item(
      "delete",
      "Trash",
      "messageActions.delete",
      canDelete ? props.onDelete : undefined,
      t.danger,
    ),
    ...item(
      "deleteForAll",
      "Trash",
      "messageActions.deleteForAll",
      canDelete ? props.onDeleteForAll : undefined,
      t.danger,
    ),
  ];
  return (
    <FloatingMenu
      t={t}
      visible={visible}
      onClose={onClose}
      items={items}
      topContent={
        <View style={[styles.reactions, { backgroundColor: t.surface2 }]}>
          {QUICK_REACTIONS.map((emoji) => (
            <Pressable
              key={emoji}
              role="button"
              aria-label={`${translate("messageActions.react")}: ${emoji}`}
              onPress={() =>
                pressOnce(() => {
                  // Reactions are drawn as `topContent`, not as menu items, so this handler has to
                  // ask for the closing itself. It does so before `onReact` runs.
                  onClose();
                  onReact(emoji);
                })
              }
              style={({ pressed }) => [styles.reaction, pressed && { backgroundColor: t.surface3 }]}
            >
              <Text style={styles.emoji}>{emoji}</Text>
            </Pressable>
          ))}
        </View>
      }
    />
  );
}

const styles = StyleSheet.create({
  reactions: {
    flexDirection: "row",
    justifyContent: "space-evenly",
    margin: 12,
    borderRadius: 26,
  },
  reaction: {
    flexShrink: 1,
    width: 46,
    height: 48,
    borderRadius: 24,
    alignItems: "center",
    justifyContent: "center",
  },
  emoji: { fontSize: 24 },
});
