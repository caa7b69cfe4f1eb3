/*
 * Shows a contact's notification level and offers the others in a menu. The level isn't kept here:
 * it is worked out at each render from the contact's mute and a list in the preferences. A choice
 * is written back to both places by setNotificationLevel, and the row follows when the contact
 * prop or the preference changes.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, View } from "react-native";
import { FloatingMenu } from "@/components/FloatingMenu";
import { Icon } from "@/components/Icon";
import type { IconName } from "@/components/icons";
import { Row } from "@/components/Row";
import { RowBody, rowStyles } from "@/components/RowBody";
import { usePreferences } from "@/store/preferences";
import { useTheme } from "@/theme";
import type { Contact } from "@/types/contact";
import {
  NOTIFICATION_LEVELS,
  type NotificationLevel,
  notificationLevel,
  setNotificationLevel,
} from "./notificationLevel";

/**
 * The Record type makes a level without an icon a compile error. A new level also needs its texts,
 * because their keys are built from its name, such as notifLevel_mentions and
 * notifLevel_mentions_desc.
 */
const ICON_OF: Record<NotificationLevel, IconName> = {
  all: "Bell",
  mentions: "Hash",
  none: "BellOff",
};

/** Which messages of a contact the phone tells of. */
export function NotificationRow({ contact }: { contact: Contact }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const [isOpen, setOpen] = useState(false);
  // Subscribed, so a change of the list redraws the row. The mute arrives with the contact
  // instead.
  const mentionsOnlyChats = usePreferences((s) => s.mentionsOnlyChats);
  // Judged by the clock at render, so it is as fresh as the last draw.
  const current = notificationLevel(contact, mentionsOnlyChats);
  // The menu closes before anything is written. If writing fails, the row simply shows the level
  // that the stores hold.
  const choose = (level: NotificationLevel) => {
    setOpen(false);
    setNotificationLevel(contact, level).catch(() => {});
  };
  return (
    <>
      <Row
        t={t}
        icon={<Icon name={ICON_OF[current]} color={t.textDim} />}
        label={translate("contactDetail.notificationsTitle")}
        sub={translate(`contactDetail.notifLevel_${current}`)}
        onPress={() => setOpen(true)}
      />
      <FloatingMenu
        t={t}
        visible={isOpen}
        onClose={() => setOpen(false)}
        subtitle={translate("contactDetail.notificationsTitle")}
        items={[]}
        topContent={
          <View role="radiogroup">
            {NOTIFICATION_LEVELS.map((level) => (
              <Choice
                key={level}
                level={level}
                isCurrent={level === current}
                onPress={() => choose(level)}
              />
            ))}
          </View>
        }
      />
    </>
  );
}

interface ChoiceProps {
  level: NotificationLevel;
  /**
   * Sets the checked state for screen readers, the tick, the label colour and the background.
   */
  isCurrent: boolean;
  onPress: () => void;
}

function Choice({ level, isCurrent, onPress }: ChoiceProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  // The menu draws the levels in the order of NOTIFICATION_LEVELS, so the last one there is the
  // bottom row and goes without a dividing line.
  const isLast = level === NOTIFICATION_LEVELS.at(-1);
  return (
    <Pressable
      role="radio"
      aria-checked={isCurrent}
      onPress={onPress}
      style={({ pressed }) => [
        rowStyles.row,
        styles.choice,
        !isLast && [rowStyles.line, { borderBottomColor: t.divider }],
        (isCurrent || pressed) && { backgroundColor: t.surface2 },
      ]}
    >
      <RowBody
        t={t}
        icon={<Icon name={ICON_OF[level]} color={level === "none" ? t.warn : t.textDim} />}
        label={translate(`contactDetail.notifLevel_${level}`)}
        sub={translate(`contactDetail.notifLevel_${level}_desc`)}
        color={isCurrent ? t.accent : t.text}
      />
      {isCurrent ? <Icon name="Check" size={20} color={t.accent} /> : null}
    </Pressable>
  );
}

const styles = StyleSheet.create({ choice: { minHeight: 64 } });
