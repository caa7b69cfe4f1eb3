/*
 * Lists the profiles on a full screen: a tap asks to switch, a long press asks to delete, and a
 * button in the bar or the row below the list starts a new one. Once confirmed, a switch or a
 * deletion runs inside whileBusy, which marks its slot, reports an error and takes the mark away
 * again. While a slot is marked, taps and long presses on the rows are ignored. After a switch the
 * screen goes back; after a deletion it stays, and the list follows the store.
 */
import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { ActivityIndicator, Pressable, StyleSheet, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { AppText } from "@/components/AppText";
import { Avatar } from "@/components/Avatar";
import { BackButton } from "@/components/BackButton";
import { Icon } from "@/components/Icon";
import { IconButton } from "@/components/IconButton";
import { ListDivider } from "@/components/ListDivider";
import { FlatList } from "@/components/lists";
import { TopBar } from "@/components/TopBar";
import { themedAlert } from "@/components/themedAlert";
import { useMounted } from "@/components/useMounted";
import { primarySlotOf } from "@/db/local";
import { reasonOf } from "@/i18n/reasonOf";
import { useIdentity } from "@/store/identity";
import { type ProfileEntry, useProfiles } from "@/store/profiles";
import { isDuress } from "@/store/shownData";
import { useTheme } from "@/theme";
import { useSeed } from "./switching/looks";

interface ProfileSwitcherScreenProps {
  onBack: () => void;
  onCreateProfile: () => void;
}

/**
 * The 78 is the row's padding of 16, the avatar's 48 and the gap of 14, so the line starts where
 * the text does. Being defined outside the screen, the component stays the same between renders
 * and the list need not mount its separators anew.
 */
const Divider = () => <ListDivider marginLeft={78} />;

/** All profiles of this phone. */
export function ProfileSwitcherScreen({ onBack, onCreateProfile }: ProfileSwitcherScreenProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { bottom } = useSafeAreaInsets();
  const profiles = useProfiles((s) => s.profiles);
  const mounted = useMounted();
  const [busySlot, setBusySlot] = useState<string | null>(null);
  // Keeps the text for an empty list back until the profiles have been read; otherwise it could
  // flash up at each opening.
  const [isRead, setRead] = useState(false);
  useEffect(() => {
    // Handles success and failure alike: after a failed read the empty text may show too, and the
    // rejection counts as handled.
    const end = () => setRead(true);
    useProfiles.getState().hydrate().then(end, end);
  }, []);

  /** Also in another profile, but not in the decoy, which may be open by now. */
  const fail = (error: unknown) => {
    // Asked when the error arrives, not when the work began, because the answer can change while
    // the work is running.
    if (!isDuress()) themedAlert(translate("common.error"), reasonOf(error));
  };
  // Takes a function instead of a promise, so the slot is marked before the work starts. The catch
  // turns a rejection into an alert, and so the line that clears the mark is reached after a
  // failure too.
  const whileBusy = async (slotId: string, work: () => Promise<void>) => {
    setBusySlot(slotId);
    await work().catch(fail);
    setBusySlot(null);
  };
  const switchTo = async (slotId: string) => {
    await useProfiles.getState().switchProfile(slotId);
    // Someone who has left during the switch must not be sent back a second time, from wherever
    // they are now.
    if (mounted.current) onBack();
  };
  const askToSwitch = ({ slotId }: ProfileEntry) => {
    // The active slot comes from the store at the time of the tap. A tap on the profile that is
    // already open does nothing, not even ask.
    if (busySlot || slotId === useProfiles.getState().activeSlotId) return;
    themedAlert(translate("profileSwitch.title"), translate("profileSwitch.switchConfirmDesc"), [
      { text: translate("common.cancel"), style: "cancel" },
      {
        text: translate("profileSwitch.switchAction"),
        onPress: () => void whileBusy(slotId, () => switchTo(slotId)),
      },
    ]);
  };
  const askToDelete = ({ slotId, displayName: name }: ProfileEntry) => {
    if (busySlot) return;
    // Takes the last part of the translation key. The title is the same for each refusal.
    const refuse = (key: string) =>
      themedAlert(translate("profileSwitch.cannotDeleteTitle"), translate(`profileSwitch.${key}`));
    // Checked before the primary slot, so a sole profile gets "cannotDeleteLast" even when it is
    // the primary one too.
    if (profiles.length <= 1) return refuse("cannotDeleteLast");
    // The primary slot is worked out afresh from the identity store at each long press; the
    // profile entry is not asked for it.
    if (slotId === primarySlotOf(useIdentity.getState().slotsList)) {
      return refuse("cannotDeletePrimary");
    }
    themedAlert(
      translate("profileSwitch.deleteConfirmTitle", { name }),
      translate("profileSwitch.deleteConfirmDesc"),
      [
        { text: translate("common.cancel"), style: "cancel" },
        {
          text: translate("common.delete"),
          style: "destructive",
          onPress: () => void whileBusy(slotId, () => useProfiles.getState().removeProfile(slotId)),
        },
      ],
    );
  };

  const createLabel = translate("profileSwitch.createNewA11y");
  // The note and the row for a new profile appear only below a list with entries. With an empty
  // list the button in the bar is the way to create one, and the middle stays blank until the
  // first read has ended.
  return (
    <View style={[styles.page, { backgroundColor: t.bg }]}>
      <TopBar
        t={t}
        title={translate("profileSwitch.screenTitle")}
        left={<BackButton t={t} onPress={onBack} />}
        right={<IconButton t={t} icon="Plus" label={createLabel} onPress={onCreateProfile} />}
      />
      <FlatList
        data={profiles}
        keyExtractor={({ slotId }) => slotId}
        renderItem={({ item }) => (
          <ProfileRow
            profile={item}
            isBusy={item.slotId === busySlot}
            onPress={() => askToSwitch(item)}
            onLongPress={() => askToDelete(item)}
          />
        )}
        ItemSeparatorComponent={Divider}
        ListEmptyComponent={
          isRead ? (
            <AppText t={t} color={t.textDim} style={styles.empty}>
              {translate("profileSwitch.emptyState")}
            </AppText>
          ) : undefined
        }
        ListFooterComponent={
          profiles.length > 0 ? (
            <>
              <AppText t={t} kind="secondary" style={styles.note}>
                {translate("profileSwitch.onlyActiveNotifies")}
              </AppText>
              <Pressable
                role="button"
                aria-label={createLabel}
                onPress={onCreateProfile}
                style={({ pressed }) => [styles.row, pressed && { backgroundColor: t.surface2 }]}
              >
                <View style={[styles.plus, { borderColor: t.borderStrong }]}>
                  <Icon name="Plus" color={t.accent} />
                </View>
                <AppText t={t}>{translate("profileSwitch.newProfile")}</AppText>
              </Pressable>
            </>
          ) : undefined
        }
      />
      <AppText t={t} kind="label" style={[styles.footer, { paddingBottom: bottom + 14 }]}>
        {translate("profileSwitch.footer")}
      </AppText>
    </View>
  );
}

interface ProfileRowProps {
  profile: ProfileEntry;
  isBusy: boolean;
  onPress: () => void;
  onLongPress: () => void;
}

function ProfileRow({ profile, isBusy, onPress, onLongPress }: ProfileRowProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { displayName: name, orvelId, avatarColor, isActive } = profile;
  // The store holds a single avatar image, that of the open profile, so only the active row draws
  // it. The hook still runs in each row, because hooks must not depend on a condition.
  const photo = useIdentity((s) => s.avatarImage);
  // Shared by both forms of the avatar, so that they differ only in size and photo.
  const look = { t, name, color: avatarColor, seed: useSeed(profile) };
  // Both forms are 48 wide, which keeps the texts in line: the ring's border of 2 on each side
  // leaves 44 inside, and the avatar of 42 sits in it with a gap of 1 all round. While the row is
  // busy a spinner replaces the check mark or chevron.
  return (
    <Pressable
      role="button"
      aria-label={translate(isActive ? "profileSwitch.rowA11yActive" : "profileSwitch.rowA11y", {
        name,
      })}
      onPress={onPress}
      onLongPress={onLongPress}
      style={({ pressed }) => [styles.row, pressed && { backgroundColor: t.surface2 }]}
    >
      {isActive ? (
        <View style={[styles.ring, { borderColor: t.text }]}>
          <Avatar {...look} size={42} photoUri={photo} />
        </View>
      ) : (
        <Avatar {...look} size={48} />
      )}
      <View style={styles.texts}>
        <AppText t={t} kind="strong" numberOfLines={1}>
          {name}
        </AppText>
        <AppText t={t} kind="mono" color={t.textDim} numberOfLines={1} style={styles.id}>
          {orvelId}
        </AppText>
        {isActive ? (
          <AppText t={t} kind="label" color={t.accent}>
            {translate("profileSwitch.activeBadge")}
          </AppText>
        ) : null}
      </View>
      {isBusy ? (
        <ActivityIndicator size="small" color={t.accent} />
      ) : (
        <Icon
          name={isActive ? "Check" : "ChevronRight"}
          size={20}
          color={isActive ? t.accent : t.textFaint}
        />
      )}
    </Pressable>
  );
}

/**
 * The ring and the plus circle have the same 48 as the plain avatar. Whoever changes this size,
 * the row's gap or its horizontal padding has to adjust the 78 in Divider as well.
 */
const styles = StyleSheet.create({
  page: { flex: 1 },
  row: {
    flexDirection: "row",
    alignItems: "center",
    gap: 14,
    minHeight: 72,
    paddingHorizontal: 16,
    paddingVertical: 10,
  },
  ring: {
    width: 48,
    height: 48,
    borderRadius: 24,
    borderWidth: 2,
    alignItems: "center",
    justifyContent: "center",
  },
  texts: { flex: 1, gap: 1 },
  id: { fontSize: 12, lineHeight: 16 },
  plus: {
    width: 48,
    height: 48,
    borderRadius: 24,
    borderWidth: 1,
    alignItems: "center",
    justifyContent: "center",
  },
  note: { paddingHorizontal: 16, paddingVertical: 14 },
  empty: { padding: 32, textAlign: "center" },
  footer: { paddingHorizontal: 16, paddingTop: 14, textAlign: "center" },
});
