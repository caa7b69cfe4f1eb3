/*
 * Draws a poll as a set of radio buttons, each with a bar for its share of the votes. A tap passes
 * a short rest check and goes up through onVote as the option's place. The card does not count it
 * itself: new numbers come back in the tally, and the bars grow to them.
 */
import { useEffect, useRef } from "react";
import { useTranslation } from "react-i18next";
import { StyleSheet } from "react-native";
import Animated, { useAnimatedStyle, useSharedValue, withTiming } from "react-native-reanimated";
import { AppText } from "@/components/AppText";
import { MessageButton } from "@/components/MessageButton";
import { type BubbleContext, Frame, inkOf } from "@/screens/chats/bubble/Frame";
import type { PollTally } from "@/store/polls";
import type { Poll } from "../polls/pollText";

interface PollCardProps {
  context: BubbleContext;
  poll: Poll;
  /**
   * While undefined, every option shows 0 and none is marked.
   */
  tally: PollTally | undefined;
  onVote: (optionIndex: number, optionCount: number) => void;
}

/** A second tap that wasn't meant would take the vote back on this phone alone. */
const REST_MS = 500;

/** A question to the group. A tap on an option votes for it, and takes the vote back. */
export function PollCard({ context, poll, tally, onVote }: PollCardProps) {
  const { t } = context;
  const { t: translate } = useTranslation();
  const ink = inkOf(context);
  // Lets the first tap through whatever the clock says, since the difference is then infinite.
  const votedAt = useRef(Number.NEGATIVE_INFINITY);
  const vote = (place: number) => {
    const now = performance.now();
    // After a tap at 1000 ms, one at 1300 is dropped, on whichever option, and does not prolong
    // the rest; one at 1500 counts.
    if (now - votedAt.current < REST_MS) return;
    votedAt.current = now;
    onVote(place, poll.options.length);
  };
  // Counts past the last option are cut off, so they cannot swell the total.
  const counts = (tally?.counts ?? []).slice(0, poll.options.length);
  // Counts of 3 and 1 give 4, and so bars of 0.75 and 0.25. A total of 0 is caught below, where
  // dividing would give NaN.
  const total = counts.reduce((sum, count) => sum + count, 0);
  return (
    <Frame context={context} label={poll.question} style={styles.card}>
      <AppText t={t} kind="strong" color={ink}>
        {poll.question}
      </AppText>
      {poll.options.map((option, place) => {
        const count = counts[place] ?? 0;
        const isOwn = tally?.myVote === place;
        return (
          <MessageButton
            // biome-ignore lint/suspicious/noArrayIndexKey: votes name an option by its place
            key={place}
            role="radio"
            aria-checked={isOwn}
            aria-label={`${option}, ${count}`}
            onPress={() => vote(place)}
            style={[styles.option, { borderColor: isOwn ? ink : `${ink}40` }]}
          >
            <AnimatedPollBar
              pct={total > 0 ? count / total : 0}
              selected={isOwn}
              accent={context.me ? ink : t.accent} // own messages lie on the accent
              text={ink}
            />
            <AppText t={t} kind={isOwn ? "strong" : "body"} color={ink} style={styles.grow}>
              {option}
            </AppText>
            <AppText t={t} kind="caption" color={ink}>
              {count}
            </AppText>
          </MessageButton>
        );
      })}
      <AppText t={t} kind="caption" color={ink}>
        {translate("groupChat.anonymousVotes", { count: total })}
      </AppText>
    </Frame>
  );
}

const GROWTH = { duration: 600 };

interface AnimatedPollBarProps {
  /** From 0 to 1. */
  pct: number;
  selected: boolean;
  accent: string;
  text: string;
}

function AnimatedPollBar({ pct, selected, accent, text }: AnimatedPollBarProps) {
  // Starts at 0, so the bars also grow when the card first appears.
  const width = useSharedValue(0);
  useEffect(() => {
    // Starts from the present width, so a vote that arrives during the growth does not make the
    // bar jump.
    width.value = withTiming(pct * 100, GROWTH);
  }, [width, pct]);
  const look = useAnimatedStyle(() => ({ width: `${width.value}%` }), [width]);
  // The suffixes are alpha bytes for six-digit hex colours: 40 is about a quarter, 1a about a
  // tenth.
  const backgroundColor = selected ? `${accent}40` : `${text}1a`;
  return <Animated.View style={[styles.bar, { backgroundColor }, look]} />;
}

/**
 * The bar lies absolutely in its option and is drawn before the texts, so they stay on top; the
 * hidden overflow clips it to the round corners.
 */
const styles = StyleSheet.create({
  card: { width: 280, gap: 8, padding: 14 },
  option: {
    flexDirection: "row",
    alignItems: "center",
    gap: 8,
    minHeight: 44,
    paddingHorizontal: 12,
    paddingVertical: 8,
    borderWidth: 1,
    borderRadius: 10,
    overflow: "hidden",
  },
  grow: { flex: 1 },
  bar: { position: "absolute", top: 0, bottom: 0, left: 0 },
});
