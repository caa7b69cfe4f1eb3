/*
 * Shows a search field, a row of filters and one list of what fits both. The query and the filter
 * are state of the screen; useResults turns them into results, joining names that are matched at
 * once with message hits that come after a pause. A press on a row goes through open, which picks
 * the callback for the result's kind. Recent searches are offered while the field is empty, and a
 * query joins them when it is submitted.
 */
import { useMemo, useState } from "react";
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { AboveKeyboard } from "@/components/AboveKeyboard";
import { AppText } from "@/components/AppText";
import { BackButton } from "@/components/BackButton";
import { EmptyState } from "@/components/EmptyState";
import { FlatList, ScrollView } from "@/components/lists";
import { SearchField } from "@/components/SearchField";
import { useFieldHint } from "@/components/useFieldHint";
import { useFirstRows, WINDOW_SIZE } from "@/components/useFirstRows";
import { useContacts } from "@/store/contacts";
import { useGroups } from "@/store/groups";
import { useTheme } from "@/theme";
import type { Contact } from "@/types/contact";
import type { Group } from "@/types/group";
import { ResultRow } from "./ResultRow";
import {
  describeHits,
  FILTERS,
  findNames,
  fitsFilter,
  keyOf,
  type SearchFilter,
  type SearchResult,
} from "./results";
import { useMessageSearch } from "./useMessageSearch";
import { useRecentSearches } from "./useRecentSearches";

interface SearchScreenProps {
  onBack: () => void;
  onOpenChat: (contact: Contact) => void;
  onOpenContact: (contact: Contact) => void;
  onOpenGroupChat: (group: Group) => void;
}

/** Finds people, groups, and the texts and files of all chats. */
export function SearchScreen({ onBack, ...leads }: SearchScreenProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { bottom } = useSafeAreaInsets();
  // Kept as typed, spaces included, because it is also the field's value; useMessageSearch and
  // remember trim their own copies.
  const [query, setQuery] = useState("");
  const [filter, setFilter] = useState<SearchFilter>("all");
  const { recents, remember } = useRecentSearches();
  const { results, isSearching } = useResults(query, filter);
  // The heading counts results and not rows, so its number doesn't depend on how many rows the
  // list is given.
  const rows = useFirstRows(results, query);
  const hint = useFieldHint(translate("search.placeholder"), 1, translate("common.search"));

  const open = (result: SearchResult) => {
    if (result.kind === "person") return leads.onOpenContact(result.contact);
    if (result.kind === "group") return leads.onOpenGroupChat(result.group);
    // A message or file leads to the chat it stands in. A chat known only by its id has neither
    // contact nor group, and a press then does nothing.
    const { contact, group } = result.chat;
    if (contact) leads.onOpenChat(contact);
    else if (group) leads.onOpenGroupChat(group);
  };

  // The field and the filters stand outside the list and stay in place while it scrolls. The empty
  // notice is held back while a search runs, since no hits so far doesn't mean there are none.
  // Recents need a query that is really empty: a single space hides them. keyOf puts the kind
  // before the id, so a contact and a group can't clash as keys.
  return (
    <AboveKeyboard style={[styles.page, { backgroundColor: t.bg }]}>
      <View style={styles.bar}>
        <BackButton t={t} onPress={onBack} />
        <SearchField
          t={t}
          autoFocus
          value={query}
          onChange={setQuery}
          onSubmit={() => remember(query)}
          placeholder={hint}
          style={styles.field}
        />
      </View>
      <Filters chosen={filter} onChoose={setFilter} />
      <FlatList
        data={rows}
        keyExtractor={keyOf}
        windowSize={WINDOW_SIZE}
        renderItem={({ item }) => <ResultRow t={t} result={item} query={query} onPress={open} />}
        ListHeaderComponent={
          <>
            {query === "" && recents.length > 0 ? (
              <Recents recents={recents} onChoose={setQuery} />
            ) : null}
            <AppText t={t} kind="label" role="heading" style={styles.heading}>
              {translate("search.result", { count: results.length })}
            </AppText>
          </>
        }
        ListEmptyComponent={
          isSearching ? undefined : (
            <EmptyState
              t={t}
              icon="Search"
              title={translate(query ? "search.noResultsTitle" : "search.emptyTitle")}
              text={translate(query ? "search.noResults" : "search.emptyDesc")}
            />
          )
        }
        style={styles.page}
        contentContainerStyle={{ paddingBottom: bottom + 16 }}
      />
    </AboveKeyboard>
  );
}

/** Names follow every key; messages come after a pause. */
function useResults(query: string, filter: SearchFilter) {
  const contacts = useContacts((s) => s.contacts);
  const groups = useGroups((s) => s.groups);
  const { hits, isSearching } = useMessageSearch(query);
  // Three memos, so that each step runs again only for its own input: a key matches the names
  // anew, an answer describes the hits anew, and another filter merely filters. The result objects
  // then survive a change of filter, and ResultRow can skip the rows that remain.
  const named = useMemo(() => findNames({ contacts, groups }, query), [contacts, groups, query]);
  const written = useMemo(() => describeHits({ contacts, groups }, hits), [contacts, groups, hits]);
  // Names come before messages. One person, one group and five hits, three of them files, give
  // seven results under "all" and three under "files".
  const results = useMemo(
    () => [...named, ...written].filter((result) => fitsFilter(result, filter)),
    [named, written, filter],
  );
  // This speaks of the message search alone, whatever the filter is; names need no waiting.
  return { results, isSearching };
}

/**
 * A filter added to FILTERS doesn't compile until it has a label here, and "as const" keeps the
 * translation keys literal.
 */
const FILTER_LABELS = {
  all: "common.search",
  messages: "search.messages",
  files: "attachSheet.file",
  people: "contacts.title",
  groups: "groups.title",
} as const satisfies Record<SearchFilter, string>;

interface FiltersProps {
  chosen: SearchFilter;
  onChoose: (filter: SearchFilter) => void;
}

/**
 * The choice is a single value, so one chip is checked at a time, and pressing that one again
 * changes nothing.
 */
function Filters({ chosen, onChoose }: FiltersProps) {
  const { t: translate } = useTranslation();
  return (
    <ScrollView
      horizontal
      role="radiogroup"
      showsHorizontalScrollIndicator={false}
      style={styles.filters}
      contentContainerStyle={styles.chips}
    >
      {FILTERS.map((filter) => (
        <Chip
          key={filter}
          role="radio"
          label={translate(FILTER_LABELS[filter])}
          isChosen={filter === chosen}
          onPress={() => onChoose(filter)}
        />
      ))}
    </ScrollView>
  );
}

interface RecentsProps {
  recents: readonly string[];
  onChoose: (query: string) => void;
}

/**
 * Choosing writes the text into the field, which starts the search and takes this block away, as
 * the query is no longer empty. The text can serve as key because withNewest drops the earlier
 * copy of a repeated query.
 */
function Recents({ recents, onChoose }: RecentsProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  return (
    <>
      <AppText t={t} kind="label" role="heading" style={styles.heading}>
        {translate("search.title")}
      </AppText>
      <View style={[styles.chips, styles.wrapped]}>
        {recents.map((recent) => (
          <Chip key={recent} role="button" label={recent} onPress={() => onChoose(recent)} />
        ))}
      </View>
    </>
  );
}

interface ChipProps {
  role: "radio" | "button";
  label: string;
  /**
   * Left out for plain buttons, so that aria-checked stays undefined and no checked state is told.
   */
  isChosen?: boolean;
  onPress: () => void;
}

/**
 * The coloured shape sits in a pressable at least 48 high, so the area to touch can be larger than
 * what is seen.
 */
function Chip({ role, label, isChosen, onPress }: ChipProps) {
  const { t } = useTheme();
  return (
    <Pressable role={role} aria-checked={isChosen} onPress={onPress} style={styles.touch}>
      <View style={[styles.chip, { backgroundColor: isChosen ? t.accent : t.surface2 }]}>
        <AppText
          t={t}
          kind={role === "radio" ? "label" : "secondary"}
          color={isChosen ? t.accentInk : t.text}
          numberOfLines={1}
        >
          {label}
        </AppText>
      </View>
    </Pressable>
  );
}

/**
 * The filter row may neither grow nor shrink, or it would compete with the list for the height of
 * the page. Wrapped chips need no gap between their lines, as the height of the touch areas
 * already keeps them apart.
 */
const styles = StyleSheet.create({
  page: { flex: 1 },
  bar: {
    flexDirection: "row",
    alignItems: "center",
    minHeight: 68,
    paddingLeft: 4,
    paddingRight: 16,
  },
  field: { flex: 1 },
  filters: { flexGrow: 0, flexShrink: 0 },
  chips: { flexDirection: "row", gap: 8, paddingHorizontal: 16 },
  wrapped: { flexWrap: "wrap", rowGap: 0 },
  touch: { maxWidth: "100%", minHeight: 48, justifyContent: "center" },
  chip: { paddingHorizontal: 14, paddingVertical: 7, borderRadius: 16 },
  heading: { paddingHorizontal: 20, paddingTop: 12, paddingBottom: 4 },
});
