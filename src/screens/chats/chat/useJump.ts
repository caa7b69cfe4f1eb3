import { type RefObject, useCallback, useEffect, useRef } from "react";
import type { FlatListInstance, ViewInstance } from "react-native";
import type { ChatRow } from "./rows";

const STEP_MS = 60;
/** A slow phone draws hundreds of rows on the way. */
const LIMIT_MS = 10_000;
/** As long as the list may glide to its end. */
const GLIDE_MS = 400;
const NEARLY_PX = 4;

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

interface Place {
  top: number;
  height: number;
}

const placeOf = (view: ViewInstance): Promise<Place> =>
  new Promise((resolve) => {
    view.measureInWindow((_x, top, _width, height) => resolve({ top, height }));
  });

/** Wholly in view; of one that doesn't fit, its beginning. */
function isInView(row: Place, list: Place): boolean {
  const above = list.top - row.top;
  if (row.height > list.height) return Math.abs(above) <= NEARLY_PX;
  const below = row.top + row.height - (list.top + list.height);
  return above <= NEARLY_PX && below <= NEARLY_PX;
}

const isEndInView = (row: Place, list: Place): boolean =>
  row.top + row.height <= list.top + list.height + NEARLY_PX;

/**
 * Brings a row into view. The list only knows the heights of rows that it has drawn, and each one that
 * it draws on the way moves the others, so this goes on until the row is seen to be there. Meanwhile
 * no further page may come in between.
 */
export function useJump(
  list: RefObject<FlatListInstance | null>,
  frame: RefObject<ViewInstance | null>,
  rows: readonly ChatRow[],
  /** The list leaves its end. */
  lead: () => void,
) {
  const latest = useRef(rows);
  latest.current = rows;
  const views = useRef(new Map<string, ViewInstance>());
  const jump = useRef<symbol | null>(null);
  const stop = useCallback(() => {
    jump.current = null;
  }, []);
  useEffect(() => stop, [stop]);

  const holdRow = useCallback((id: string, view: ViewInstance | null) => {
    if (view) views.current.set(id, view);
    else views.current.delete(id);
  }, []);

  /** Twice in a row: what is drawn last may still move it. */
  const repeat = useCallback(
    async (
      findId: () => string | undefined,
      isThere: (row: Place, list: Place) => boolean,
      scroll: (row: Place | null, list: Place) => void,
    ) => {
      const own = Symbol();
      jump.current = own;
      const until = Date.now() + LIMIT_MS;
      for (let seen = 0; seen < 2 && Date.now() < until; await pause(STEP_MS)) {
        if (jump.current !== own || !frame.current) return;
        const view = views.current.get(findId() ?? "");
        const [row, whole] = await Promise.all([
          view ? placeOf(view) : null,
          placeOf(frame.current),
        ]);
        if (jump.current !== own) return;
        seen = row && isThere(row, whole) ? seen + 1 : 0;
        if (seen === 0) scroll(row, whole);
      }
      if (jump.current === own) jump.current = null;
    },
    [frame],
  );

  const jumpTo = useCallback(
    (messageId: string) => {
      lead();
      void repeat(
        () => messageId,
        isInView,
        (row, whole) => {
          const index = latest.current.findIndex(({ message }) => message.id === messageId);
          if (index < 0) return;
          // The list is upside down: its end is the top.
          const viewPosition = row && row.height > whole.height ? 1 : 0.5;
          list.current?.scrollToIndex({ index, viewPosition, animated: false });
        },
      );
    },
    [list, repeat, lead],
  );
  const jumpToNewest = useCallback(async () => {
    list.current?.scrollToOffset({ offset: 0, animated: true });
    const own = Symbol();
    jump.current = own;
    await pause(GLIDE_MS);
    if (jump.current !== own) return;
    await repeat(
      () => latest.current[0]?.message.id,
      isEndInView,
      () => list.current?.scrollToOffset({ offset: 0, animated: false }),
    );
  }, [list, repeat]);
  const onScrollToIndexFailed = useCallback(
    ({ index, averageItemLength }: { index: number; averageItemLength: number }) =>
      list.current?.scrollToOffset({ offset: index * averageItemLength, animated: false }),
    [list],
  );
  const isJumping = useCallback(() => jump.current !== null, []);
  return { jumpTo, jumpToNewest, isJumping, stop, holdRow, onScrollToIndexFailed };
}
