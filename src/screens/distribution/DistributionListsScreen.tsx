/*
 * Shows the stored distribution lists and lets the user open, create or delete them. The rows come
 * straight from the distribution store: useLists asks it to hydrate, and creating or deleting goes
 * through the store as well, so nothing is copied into this screen. Until the store is hydrated
 * there is only the bar, joined by an error with a retry if loading failed. The sheet for a new
 * list stays mounted while it is hidden, and so keeps what was entered.
 */
import { useCallback, useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { AppText } from "@/components/AppText";
import { BackButton } from "@/components/BackButton";
import { EmptyState } from "@/components/EmptyState";
import { Icon } from "@/components/Icon";
import { IconButton } from "@/components/IconButton";
import { FlatList } from "@/components/lists";
import { TopBar } from "@/components/TopBar";
import { themedAlert } from "@/components/themedAlert";
import { reasonOf } from "@/i18n/reasonOf";
import { type DistributionList, useDistribution } from "@/store/distribution";
import { type ThemePalette, useTheme } from "@/theme";
import { NewListSheet } from "./NewListSheet";

interface DistributionListsScreenProps {
  onBack: () => void;
  /**
   * Gets the whole list as the row held it when pressed, not just its ID.
   */
  onOpenList: (list: DistributionList) => void;
}

export function DistributionListsScreen({ onBack, onOpenList }: DistributionListsScreenProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  // Goes into the padding of the scrolled content, so that the last row can be scrolled clear of
  // the system bar.
  const { bottom } = useSafeAreaInsets();
  const lists = useDistribution((s) => s.lists);
  const { isLoaded, hasFailed, load } = useLists();
  const [isCreating, setCreating] = useState(false);

  // Nothing is removed before the destructive button is pressed. If the removal then fails, a
  // second alert gives the reason.
  const remove = ({ id, name }: DistributionList) => {
    const fail = (error: unknown) => themedAlert(translate("common.error"), reasonOf(error));
    themedAlert(translate("distLists.deleteTitle", { name }), translate("distLists.deleteDesc"), [
      { text: translate("common.cancel"), style: "cancel" },
      {
        text: translate("common.delete"),
        style: "destructive",
        // Success needs no step here, as the row is drawn from the store's lists and goes when
        // they change.
        onPress: () => void useDistribution.getState().remove(id).catch(fail),
      },
    ]);
  };

  // Error and list exclude each other, since useLists hides a failure once the store is hydrated.
  // The list waits for loading to end; otherwise the text for "no lists" would show while stored
  // ones are still being read.
  return (
    <View style={[styles.page, { backgroundColor: t.bg }]}>
      <TopBar
        t={t}
        title={translate("distLists.title")}
        left={<BackButton t={t} label={translate("distLists.backA11y")} onPress={onBack} />}
        right={
          <IconButton
            t={t}
            icon="Plus"
            color={t.accent}
            label={translate("distLists.createA11y")}
            onPress={() => setCreating(true)}
          />
        }
      />
      {hasFailed ? (
        <EmptyState
          t={t}
          icon="Warning"
          title={translate("common.error")}
          action={{ label: translate("common.retry"), onPress: load }}
        />
      ) : null}
      {isLoaded ? (
        <FlatList
          data={lists}
          keyExtractor={({ id }) => id}
          renderItem={({ item }) => (
            <ListCard
              t={t}
              list={item}
              onPress={() => onOpenList(item)}
              onLongPress={() => remove(item)}
            />
          )}
          ListEmptyComponent={
            <EmptyState
              t={t}
              icon="Users"
              title={translate("distLists.emptyTitle")}
              text={translate("distLists.emptyDesc")}
              action={{
                label: translate("distLists.create"),
                "aria-label": translate("distLists.createFirstA11y"),
                // Opens the same sheet as the plus button in the bar, which is there with or
                // without lists.
                onPress: () => setCreating(true),
              }}
            />
          }
          ListFooterComponent={
            lists.length > 0 ? (
              <AppText t={t} kind="label" style={styles.hint}>
                {translate("distLists.deleteHint")}
              </AppText>
            ) : undefined
          }
          contentContainerStyle={[styles.lists, { paddingBottom: bottom + 16 }]}
        />
      ) : null}
      <NewListSheet visible={isCreating} onClose={() => setCreating(false)} />
    </View>
  );
}

/** Reads the lists once. After a failure there may be some: they don't count as none. */
function useLists() {
  // Belongs to the store and not to this screen, so if the store is already hydrated on a later
  // visit, the rows appear at once.
  const isLoaded = useDistribution((s) => s.hydrated);
  const [hasFailed, setFailed] = useState(false);
  // Serves both as the effect and as the retry button's handler. It returns nothing, because React
  // would take a returned value for a cleanup function, and its empty dependencies keep it the
  // same function, so later renders don't load again.
  const load = useCallback(() => {
    // Takes the old error away as soon as a retry starts; a new failure brings it back.
    setFailed(false);
    useDistribution
      .getState()
      .hydrate()
      .catch(() => setFailed(true));
  }, []);
  useEffect(load, [load]);
  // A failure counts only while nothing is loaded: if the store gets hydrated by another caller,
  // the error gives way to the rows.
  return { isLoaded, hasFailed: hasFailed && !isLoaded, load };
}

interface ListCardProps {
  t: ThemePalette;
  list: DistributionList;
  onPress: () => void;
  onLongPress: () => void;
}

/**
 * A tap opens the list and a long press asks about deleting it. Nothing on the row shows the
 * latter, so the hint below the rows is what tells of it.
 */
function ListCard({ t, list, onPress, onLongPress }: ListCardProps) {
  const { t: translate } = useTranslation();
  const { name, members } = list;
  // Goes into the spoken label as a bare number, while the visible text picks its own noun: 1
  // takes the singular, 0 and 2 the plural.
  const count = members.length;
  return (
    <Pressable
      role="button"
      aria-label={translate("distLists.rowA11y", { name, count })}
      onPress={onPress}
      onLongPress={onLongPress}
      android_ripple={{ color: t.surface2 }}
      style={({ pressed }) => [
        styles.card,
        { backgroundColor: pressed ? t.surface2 : t.surface, borderColor: t.border },
        { borderRadius: t.radius },
      ]}
    >
      <Icon name="Broadcast" color={t.accent} />
      <View style={styles.texts}>
        <AppText t={t} kind="strong" numberOfLines={1}>
          {name}
        </AppText>
        <AppText t={t} kind="label">
          {`${count} ${translate(count === 1 ? "distLists.member" : "distLists.members")}`}
        </AppText>
      </View>
      <Icon name="ChevronRight" size={18} color={t.textFaint} />
    </Pressable>
  );
}

const styles = StyleSheet.create({
  page: { flex: 1 },
  lists: { gap: 10, padding: 16 },
  card: {
    flexDirection: "row",
    alignItems: "center",
    gap: 14,
    minHeight: 68,
    paddingHorizontal: 16,
    borderWidth: 1,
    overflow: "hidden",
  },
  texts: { flex: 1, gap: 2 },
  hint: { paddingTop: 8, textAlign: "center" },
});
