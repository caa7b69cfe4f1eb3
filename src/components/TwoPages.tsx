/*
 * Puts two pages into a horizontal scroller below a row of tabs. The caller owns `current`: a tap
 * reports the new id directly, a swipe does so once scrolling has come to rest, and an effect then
 * scrolls to whatever page is current. The measured size drives the rest, since pages get their
 * width, height and content only after the first layout that isn't empty.
 */
import { type ReactNode, useEffect, useRef, useState } from "react";
import { Pressable, type ScrollViewInstance, StyleSheet, View } from "react-native";
import type { ThemePalette } from "@/theme";
import { AppText } from "./AppText";
import { ScrollView } from "./lists";

interface PageOf<Id extends string> {
  id: Id;
  label: string;
  content: ReactNode;
}

interface TwoPagesProps<Id extends string> {
  t: ThemePalette;
  pages: readonly [PageOf<Id>, PageOf<Id>];
  current: Id;
  onChange: (id: Id) => void;
}

/** Without a scroll event for so long, a swipe is at rest: browsers don't tell. */
const REST_MS = 120;

/** Side by side: the user swipes, or taps a name above them. Both stay as they are. */
export function TwoPages<Id extends string>({ t, pages, current, onChange }: TwoPagesProps<Id>) {
  const [{ width, height }, setSize] = useState({ width: 0, height: 0 });
  const [start, setStart] = useState({ x: 0, y: 0 });
  const scroll = useRef<ScrollViewInstance>(null);
  const rest = useRef<ReturnType<typeof setTimeout>>(undefined);
  const place = pages.findIndex(({ id }) => id === current);
  // The place and width of the last run of the effect below, which tell a change of page from a
  // change of size.
  const first = useRef({ place, width });
  useEffect(() => () => clearTimeout(rest.current), []);
  // A new page is scrolled to with an animation. After a new width, as on rotation, the offset
  // must jump instead: page 1 goes from 400 to 800 without a visible slide.
  useEffect(() => {
    const isMeasured = first.current.width !== width;
    first.current = { place, width };
    scroll.current?.scrollTo({ x: place * width, animated: !isMeasured });
  }, [place, width]);

  // Each scroll event restarts the timer, so only the last offset counts. At a width of 400, an
  // offset of 390 gives 0.975 and rounds to page 1. Scrolling that followed a tap ends at the page
  // that is already current, so nothing is reported twice.
  const settle = (x: number) => {
    clearTimeout(rest.current);
    rest.current = setTimeout(() => {
      const id = pages[Math.round(x / Math.max(width, 1))]?.id;
      if (id && id !== current) onChange(id);
    }, REST_MS);
  };
  return (
    <View style={styles.all}>
      <View
        role="tablist"
        style={[styles.names, { backgroundColor: t.surface2, borderRadius: t.radius }]}
      >
        {pages.map(({ id, label }) => (
          <Pressable
            key={id}
            role="tab"
            aria-selected={id === current}
            onPress={() => onChange(id)}
            style={[
              styles.name,
              { borderRadius: t.radius - 3 },
              id === current && { backgroundColor: t.surface },
            ]}
          >
            <AppText
              t={t}
              kind="strong"
              maxFontSizeMultiplier={1.4} // two names stand beside each other
              color={id === current ? t.text : t.textDim}
              style={styles.centred}
            >
              {label}
            </AppText>
          </Pressable>
        ))}
      </View>
      <ScrollView
        // Android scrolls to no page that has yet to get its width: with it, this begins anew in its place.
        key={width > 0 ? "measured" : "empty"}
        contentOffset={start}
        ref={scroll}
        horizontal
        pagingEnabled
        showsHorizontalScrollIndicator={false}
        scrollEventThrottle={16}
        onLayout={({ nativeEvent: { layout } }) => {
          if (layout.width === 0) return; // hidden: it has none, and would lose its place
          setSize(layout);
          // Only the first real size sets the starting offset; it comes together with the new key,
          // so the scroller mounts again right at the current page. Later sizes are left to the
          // effect.
          if (width === 0) setStart({ x: place * layout.width, y: 0 });
        }}
        onScroll={({ nativeEvent }) => settle(nativeEvent.contentOffset.x)}
        style={styles.all}
      >
        {pages.map(({ id, content }) => (
          <View key={id} aria-hidden={id !== current} style={{ width, height }}>
            {width > 0 ? content : null}
          </View>
        ))}
      </ScrollView>
    </View>
  );
}

const styles = StyleSheet.create({
  all: { flex: 1 },
  names: { flexDirection: "row", marginHorizontal: 16, marginBottom: 8, padding: 3 },
  name: { flex: 1, minHeight: 42, alignItems: "center", justifyContent: "center" },
  centred: { textAlign: "center" },
});
