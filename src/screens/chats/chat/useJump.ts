import { type RefObject, useCallback, useEffect, useRef } from "react";
import type { FlatList } from "react-native";
import type { ChatRow } from "./rows";

const STEP_MS = 60;
const MAX_STEPS = 20;

/**
 * Brings a row to the middle. The list only knows the heights of rows that it has drawn, so it is
 * asked again until two answers agree. While that goes on no further page may come in between.
 */
export function useJump(list: RefObject<FlatList<ChatRow> | null>, rows: readonly ChatRow[]) {
  const latest = useRef(rows);
  latest.current = rows;
  const timer = useRef<ReturnType<typeof setTimeout> | undefined>(undefined);
  const isJumping = useRef(false);
  const hasFailed = useRef(false);
  useEffect(() => () => clearTimeout(timer.current), []);

  const jumpTo = useCallback(
    (messageId: string) => {
      const step = (stepsLeft: number, isAgain: boolean) => {
        const index = latest.current.findIndex(({ message }) => message.id === messageId);
        hasFailed.current = false;
        if (index >= 0) {
          list.current?.scrollToIndex({ index, viewPosition: 0.5, animated: false });
        }
        const isDone = index >= 0 && !hasFailed.current && isAgain;
        isJumping.current = !isDone && stepsLeft > 0;
        if (!isJumping.current) return;
        timer.current = setTimeout(() => step(stepsLeft - 1, !hasFailed.current), STEP_MS);
      };
      clearTimeout(timer.current);
      isJumping.current = true;
      timer.current = setTimeout(() => step(MAX_STEPS, false));
    },
    [list],
  );
  const onScrollToIndexFailed = useCallback(
    ({ index, averageItemLength }: { index: number; averageItemLength: number }) => {
      hasFailed.current = true;
      list.current?.scrollToOffset({ offset: index * averageItemLength, animated: false });
    },
    [list],
  );
  return { jumpTo, isJumping, onScrollToIndexFailed };
}
