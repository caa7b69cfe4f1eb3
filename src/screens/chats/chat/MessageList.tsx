import {
  memo,
  type ReactNode,
  type Ref,
  useCallback,
  useDeferredValue,
  useEffect,
  useImperativeHandle,
  useMemo,
  useRef,
} from "react";
import { useTranslation } from "react-i18next";
import {
  type FlatListInstance,
  Pressable,
  StyleSheet,
  View,
  type ViewInstance,
} from "react-native";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import { SightContext, useSight } from "@/components/inSight";
import { FlatList } from "@/components/lists";
import { useSyncRefresh } from "@/components/useSyncRefresh";
import { RefreshControl } from "@/platform/refreshControl";
import { ROW_STACK } from "@/platform/rowStack";
import { useConnection } from "@/store/connection";
import { useIdentity } from "@/store/identity";
import { messagesOf, useMessages } from "@/store/messages";
import { type ThemePalette, useTheme, VAULT_DARK } from "@/theme";
import type { Message } from "@/types/message";
import { Bubble, type BubbleProps } from "../bubble/Bubble";
import type { OnImagePress } from "../bubble/pictures";
import { PageScroll } from "./PageScroll";
import { type ChatRow, rowsOf } from "./rows";
import { SwipeableMessage, SwipeableMessages } from "./SwipeableMessage";
import { useChatMessages } from "./useChatMessages";
import type { ChatSearch } from "./useChatSearch";
import { useDayLabel } from "./useDayLabel";
import { useJump } from "./useJump";
import { useListEnd } from "./useListEnd";
import { useMatchRange } from "./useMatchRange";

export interface MessageListHandle {
  show(message: Message): void;
  showNewest(): void;
}

interface MessageListProps {
  ref: Ref<MessageListHandle>;
  chatId: string;
  /** False while the author may not learn that the messages are being read. */
  mayFetch: boolean;
  /** How a message is drawn; for groups. Always the same function for the same group. */
  drawMessage?: (message: BubbleProps) => ReactNode;
  search: ChatSearch;
  hasWallpaper: boolean;
  /** Missing where nothing can be written. */
  onReply?: (message: Message) => void;
  onLongPress: (message: Message) => void;
  onViewOnce?: (mediaUri: string, messageId: string) => void;
  onImagePress: OnImagePress;
}

/**
 * New messages are drawn in the pauses of what the user does, however many come.
 *
 * What React Native's list gets wrong is corrected here. Scroll it before you change any of it:
 * `test/native/chatList.test.ts`.
 * - `listKey`: it only compares how many rows there are. With other ones it begins anew, at its end.
 * - `useListEnd`: it stays behind when messages come faster than it glides to them.
 * - `PageScroll`: a page that comes while it is scrolled takes the rows in view away.
 * - `useJump`: it misses a row that it is sent to, as it only knows the heights of those it has drawn.
 * - `useMatchRange`: on its way to a match it would draw thousands of others.
 * - `useSight`: it also draws rows far beyond the screen, where no film may play.
 */
export const MessageList = (props: MessageListProps) => (
  <SwipeableMessages disabled={!props.onReply}>
    <LatestMessages {...props} />
  </SwipeableMessages>
);

function LatestMessages(props: MessageListProps) {
  const messages = useDeferredValue(useMessages(messagesOf(props.chatId)));
  const { sight, follow } = useSight();
  return (
    <SightContext value={sight}>
      <Messages {...props} messages={messages} onSight={follow} />
    </SightContext>
  );
}

/** Upside down: the newest message is the first, so that the list opens and stays at its end. */
const Messages = memo(function Messages(
  props: MessageListProps & {
    messages: readonly Message[];
    onSight: ReturnType<typeof useSight>["follow"];
  },
) {
  const {
    ref,
    chatId,
    messages,
    mayFetch,
    drawMessage,
    search,
    hasWallpaper,
    onReply,
    onLongPress,
    onViewOnce,
  } = props;
  const { onImagePress } = props;
  const { t } = useTheme();
  const ground = hasWallpaper ? VAULT_DARK : t;
  const online = useConnection((s) => s.online);
  const { isLoaded, hasNewer, moves, firstNewId, find, loadOlder, loadNewer } = useChatMessages(
    chatId,
    messages,
  );
  const { matches, current, isOpen: isSearchOpen, end: endSearch } = search;
  const { place, from, to, showOlder, showNewer, ...range } = useMatchRange(search);
  const rows = useMemo(() => {
    const shown = matches?.slice(from, to);
    return rowsOf(shown ?? messages, shown ? null : firstNewId, find);
  }, [matches, from, to, messages, firstNewId, find]);
  useEffect(() => {
    const { loadAnswered } = useMessages.getState();
    if (matches) void loadAnswered(chatId, matches.slice(from, to)).catch(() => {});
  }, [chatId, matches, from, to]);
  const found = matches?.[current];
  const { refreshing, onRefresh } = useSyncRefresh(useIdentity((s) => s.identity));
  const list = useRef<FlatListInstance>(null);
  const listKey = matches ? `found ${place}` : `${moves}`;
  const { keepPlace, isAway, onScroll, lookWhenItRests, lead } = useListEnd(
    listKey,
    matches ? range.hasNewer : hasNewer,
  );
  const frame = useRef<ViewInstance>(null);
  const { jumpTo, jumpToNewest, isJumping, stop, holdRow, onScrollToIndexFailed } = useJump(
    list,
    frame,
    rows,
    lead,
  );
  const unlessJumping = (load: () => void) => () => {
    if (!isJumping()) load();
  };

  const showNewest = async () => {
    await useMessages
      .getState()
      .loadNewest(chatId)
      .catch(() => {});
    void jumpToNewest();
  };
  /** What the user looked at last, while there is a search. */
  const lookedAt = useRef<Message | undefined>(undefined);
  const leaveSearch = useCallback(() => {
    lookedAt.current = undefined;
    endSearch();
  }, [endSearch]);
  const show = useCallback(
    async ({ id }: Message) => {
      leaveSearch(); // which lists nothing but what it has found
      const isThere = await useMessages
        .getState()
        .loadAround(chatId, id)
        .catch(() => false);
      if (isThere) jumpTo(id);
    },
    [chatId, jumpTo, leaveSearch],
  );
  useImperativeHandle(ref, () => ({
    show: (message) => void show(message),
    showNewest: () => {
      leaveSearch();
      void showNewest();
    },
  }));
  const foundId = found?.id;
  const hasScrolled = useRef(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another match or list is looked at
  useEffect(() => {
    hasScrolled.current = false;
  }, [foundId, listKey]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: new matches and lists move it
  useEffect(() => {
    if (foundId && !hasScrolled.current) jumpTo(foundId);
  }, [foundId, listKey, matches?.length, jumpTo]);
  // Whoever closes the search goes on reading where it has led. The first of many nobody has chosen.
  const chosen = current > 0 || matches?.length === 1 ? found : undefined;
  useEffect(() => {
    const last = lookedAt.current;
    lookedAt.current = isSearchOpen ? chosen : undefined;
    if (last && !isSearchOpen) void show(last);
  }, [isSearchOpen, chosen, show]);

  const drawRow = useCallback(
    ({ item }: { item: ChatRow }) => (
      <Row
        t={t}
        ground={ground}
        {...item}
        online={online}
        isFound={item.message.id === foundId}
        mayFetch={mayFetch}
        draw={drawMessage}
        hold={holdRow}
        onReply={onReply}
        onQuotePress={show}
        onLongPress={onLongPress}
        onViewOnce={onViewOnce}
        onImagePress={onImagePress}
      />
    ),
    [
      t,
      ground,
      online,
      foundId,
      mayFetch,
      drawMessage,
      holdRow,
      onReply,
      show,
      onLongPress,
      onViewOnce,
      onImagePress,
    ],
  );

  if (rows.length === 0) return isLoaded ? <NoMessages t={ground} /> : <View style={styles.all} />;
  return (
    <View ref={frame} style={[styles.all, !hasWallpaper && { backgroundColor: t.bg }]}>
      <FlatList
        key={listKey}
        ref={list}
        inverted
        data={rows}
        keyExtractor={({ message }) => message.id}
        renderItem={drawRow}
        onEndReached={unlessJumping(matches ? showOlder : loadOlder)}
        onEndReachedThreshold={2}
        onStartReached={unlessJumping(matches ? showNewer : loadNewer)}
        onStartReachedThreshold={1}
        maintainVisibleContentPosition={keepPlace}
        renderScrollComponent={(scroll) => (
          <PageScroll {...scroll} firstRow={rows[0]?.message.id ?? ""} onLate={lookWhenItRests} />
        )}
        onScroll={onScroll} // each time: React Native throws the last one away where it has to wait
        onScrollBeginDrag={() => {
          hasScrolled.current = true;
          stop();
          lead();
        }}
        onScrollEndDrag={onScroll}
        onScrollToIndexFailed={onScrollToIndexFailed}
        onViewableItemsChanged={props.onSight}
        refreshControl={<RefreshControl refreshing={refreshing} onRefresh={onRefresh} />}
        keyboardDismissMode="interactive"
        showsVerticalScrollIndicator={false}
        initialNumToRender={16}
        windowSize={9}
        contentContainerStyle={styles.content}
      />
      {isAway || (hasNewer && !matches) ? (
        <JumpButton t={t} onPress={() => void showNewest()} />
      ) : null}
    </View>
  );
});

interface RowProps extends ChatRow {
  t: ThemePalette;
  ground: ThemePalette;
  online: boolean;
  isFound: boolean;
  mayFetch: boolean;
  draw?: (message: BubbleProps) => ReactNode;
  hold: (id: string, view: ViewInstance | null) => void;
  onReply?: (message: Message) => void;
  onQuotePress: (message: Message) => void;
  onLongPress: (message: Message) => void;
  onViewOnce?: (mediaUri: string, messageId: string) => void;
  onImagePress: OnImagePress;
}

/** Drawn anew only when something in it has changed, not with every message that comes. */
const Row = memo(function Row(props: RowProps) {
  const { t, ground, message, quoted, startsDay, startsNews, online, isFound, onReply } = props;
  const { onQuotePress, onLongPress, onViewOnce, onImagePress, mayFetch, draw, hold } = props;
  const bubble: BubbleProps = {
    t,
    ground,
    m: message,
    online,
    mayFetch,
    onQuotePress,
    onLongPress,
    onViewOnce,
    onImagePress,
  };
  const { id } = message;
  const reply = useCallback(() => onReply?.(message), [onReply, message]);
  const holdThis = useCallback((view: ViewInstance | null) => hold(id, view), [hold, id]);
  return (
    <View ref={holdThis} style={styles.row}>
      {startsNews ? <NewsLine t={ground} /> : null}
      {startsDay ? <DayPill t={t} time={message.createdAt} /> : null}
      <View style={isFound && { backgroundColor: `${ground.accent}33`, borderRadius: t.radiusS }}>
        <SwipeableMessage disabled={message.deleted || !onReply} onReply={reply}>
          {draw ? draw(bubble) : <Bubble {...bubble} quotedMsg={quoted} />}
        </SwipeableMessage>
      </View>
    </View>
  );
});

function NewsLine({ t }: { t: ThemePalette }) {
  const { t: translate } = useTranslation();
  return (
    <View style={styles.news}>
      <View style={[styles.newsLine, { backgroundColor: t.accent }]} />
      <AppText t={t} kind="label" color={t.accent} style={styles.capitals}>
        {translate("chat.newMessages")}
      </AppText>
      <View style={[styles.newsLine, { backgroundColor: t.accent }]} />
    </View>
  );
}

function DayPill({ t, time }: { t: ThemePalette; time: number }) {
  const label = useDayLabel(time);
  return (
    <View style={[styles.day, { backgroundColor: t.surface }]}>
      <AppText t={t} kind="label">
        {label}
      </AppText>
    </View>
  );
}

function NoMessages({ t }: { t: ThemePalette }) {
  const { t: translate } = useTranslation();
  return (
    <View style={[styles.all, styles.empty]}>
      <AppText t={t} color={t.textDim} style={styles.centred}>
        {translate("chat.emptyState")}
      </AppText>
    </View>
  );
}

function JumpButton({ t, onPress }: { t: ThemePalette; onPress: () => void }) {
  const { t: translate } = useTranslation();
  return (
    <Pressable
      role="button"
      aria-label={translate("chat.toLatest")}
      onPress={onPress}
      style={[styles.jump, { backgroundColor: t.surface2, borderColor: t.border }]}
    >
      <Icon name="ChevronDown" size={22} color={t.accent} />
    </Pressable>
  );
}

const styles = StyleSheet.create({
  all: { flex: 1 },
  content: { ...ROW_STACK, paddingHorizontal: 12, paddingVertical: 8 },
  row: { paddingVertical: 3 },
  news: { flexDirection: "row", alignItems: "center", gap: 10, paddingVertical: 10 },
  newsLine: { flex: 1, height: 1, opacity: 0.6 },
  capitals: { textTransform: "uppercase" },
  day: {
    alignSelf: "center",
    marginVertical: 10,
    paddingHorizontal: 12,
    paddingVertical: 4,
    borderRadius: 12,
  },
  empty: { paddingTop: 48, paddingHorizontal: 32, overflow: "hidden" },
  centred: { textAlign: "center" },
  jump: {
    position: "absolute",
    right: 14,
    bottom: 12,
    width: 44,
    height: 44,
    alignItems: "center",
    justifyContent: "center",
    borderWidth: 1,
    borderRadius: 22,
  },
});
