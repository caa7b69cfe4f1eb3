/*
 * Draws the three tabs at the foot of the screen, with unread counts on the first two, and opens
 * the profile switcher from a long press on the third. The current tab belongs to the caller,
 * which hears of presses through `onChange`; only whether the switcher is open is kept here.
 * Counts and the duress flag come from the stores, so the bar follows them by itself.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { AccessibilityInfo, Pressable, StyleSheet, Text, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { useMessages } from "@/store/messages";
import { usePreferences } from "@/store/preferences";
import { FONTS, type ThemePalette } from "@/theme";
import { Icon } from "./Icon";
import type { IconName } from "./icons";
import { profileSwitchOverlay } from "./profileSwitcher";
import { badgeText, unreadTotal } from "./unreadBadges";

/**
 * The ids differ from what is shown: "groups" reads COMMUNITIES and "settings" reads PRIVACY.
 */
export type TabId = "home" | "groups" | "settings";

const SWITCHER_HOLD_MS = 450;

interface TabBarProps {
  t: ThemePalette;
  current: TabId;
  onChange: (tab: TabId) => void;
  /** Lets a long press on the third tab open the profile switcher. */
  onCreateProfile?: () => void;
}

export function TabBar({ t, current, onChange, onCreateProfile }: TabBarProps) {
  const { t: translate } = useTranslation();
  const { bottom } = useSafeAreaInsets();
  // Each selector returns a plain number, so a change in the counts that leaves both totals as
  // they were draws nothing anew. The flag picks group chats or the others.
  const chatsUnread = useMessages((s) => unreadTotal(s.unreadCounts, false));
  const groupsUnread = useMessages((s) => unreadTotal(s.unreadCounts, true));
  const duressActive = usePreferences((s) => s.duressActive);
  const [switching, setSwitching] = useState(false);

  const canSwitch = !duressActive && onCreateProfile !== undefined;
  // Resets the state while rendering, which React follows with another render before anything is
  // shown. The check on `switching` ends the loop. Without the reset, a switcher hidden by duress
  // would open again by itself as soon as duress ended.
  if (switching && !canSwitch) setSwitching(false);
  // Where there is no overlay, the third tab gets neither the long press nor the hint that tells
  // of it.
  const Switcher = canSwitch ? profileSwitchOverlay() : null;
  const tab = (id: TabId) => ({ t, active: id === current, onPress: () => onChange(id) });

  return (
    <View
      role="tablist"
      style={[
        styles.bar,
        { backgroundColor: t.surface, borderTopColor: t.divider, paddingBottom: bottom },
      ]}
    >
      <Tab
        {...tab("home")}
        icon="Chat"
        label={translate("tabBar.chats", "CHATS")}
        badge={badgeText(chatsUnread)}
      />
      <Tab
        {...tab("groups")}
        icon="Users"
        label={translate("tabBar.groups", "COMMUNITIES")}
        badge={badgeText(groupsUnread)}
      />
      <Tab
        {...tab("settings")}
        icon="Shield"
        label={translate("tabBar.privacy", "PRIVACY")}
        onHold={Switcher ? () => setSwitching(true) : undefined}
        hint={Switcher ? translate("profileSwitch.openHint", "Open profile switcher") : undefined}
      />
      {Switcher ? (
        <Switcher
          visible={switching}
          onClose={() => setSwitching(false)}
          onCreateProfile={() => {
            // Closes the switcher first, so that it isn't left open over what the caller shows
            // next.
            setSwitching(false);
            onCreateProfile?.();
          }}
        />
      ) : null}
    </View>
  );
}

interface TabProps {
  t: ThemePalette;
  icon: IconName;
  label: string;
  active: boolean;
  onPress: () => void;
  badge?: string | null;
  onHold?: () => void;
  hint?: string;
}

/**
 * One tab. The spoken name carries the count, as in "CHATS, 2", since the badge is only a mark on
 * the icon. With no badge, both the mark and the number are left out.
 */
function Tab({ t, icon, label, active, onPress, badge, onHold, hint }: TabProps) {
  const ink = active ? t.accent : t.textFaint;
  const shownLabel = label.toUpperCase();
  // A press on the active tab still reaches the caller, but isn't announced, as no other page
  // comes.
  const press = () => {
    onPress();
    // Another page comes, with a bar of its own: a screen reader would say nothing.
    if (!active) AccessibilityInfo.announceForAccessibility(label);
  };
  // Once a long press has been handled, `Pressable` doesn't call `onPress` on release, so holding
  // the third tab doesn't also switch to it. Tabs without `onHold` take a long press as an
  // ordinary one.
  return (
    <Pressable
      role="tab"
      aria-label={badge ? `${shownLabel}, ${badge}` : shownLabel}
      aria-selected={active}
      accessibilityHint={hint}
      onPress={press}
      onLongPress={onHold}
      delayLongPress={SWITCHER_HOLD_MS}
      style={styles.tab}
    >
      <View>
        <Icon name={icon} size={24} color={ink} strokeWidth={active ? 2.2 : 1.7} />
        {badge ? (
          <View style={[styles.badge, { backgroundColor: t.accent, borderColor: t.surface }]}>
            <Text allowFontScaling={false} style={[styles.badgeText, { color: t.accentInk }]}>
              {badge}
            </Text>
          </View>
        ) : null}
      </View>
      <Text
        numberOfLines={1}
        maxFontSizeMultiplier={1.2}
        style={[styles.label, { color: ink, fontFamily: active ? FONTS.monoMedium : FONTS.mono }]}
      >
        {shownLabel}
      </Text>
    </Pressable>
  );
}

/**
 * The badge lies over the icon without taking up room, so the icon stays put when a count comes or
 * goes. Its border has the bar's colour and looks like a gap around it. That leaves 22 - 2 × 2 =
 * 18 for a line of 14, which fits because its letters don't grow with the phone's text size.
 */
const styles = StyleSheet.create({
  bar: { flexDirection: "row", borderTopWidth: 1 },
  tab: { flex: 1, alignItems: "center", justifyContent: "center", gap: 4, minHeight: 60 },
  label: { fontSize: 10, letterSpacing: 0.8 },
  badge: {
    position: "absolute",
    top: -7,
    left: 13,
    minWidth: 22,
    height: 22,
    borderRadius: 11,
    borderWidth: 2,
    paddingHorizontal: 4,
    alignItems: "center",
    justifyContent: "center",
  },
  badgeText: { fontFamily: FONTS.monoMedium, fontSize: 10, lineHeight: 14 },
});
