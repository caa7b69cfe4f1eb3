/*
 * Shows a whole message on a page of its own, cut into parts that are added while the reader nears
 * the end. Both scrolling and a change in the content's height can ask for more, and each growth
 * changes the height again, so short content fills the page step by step until it can be scrolled.
 */
import { useMemo, useState } from "react";
import { useTranslation } from "react-i18next";
import {
  type NativeScrollEvent,
  type NativeSyntheticEvent,
  StyleSheet,
  useWindowDimensions,
  View,
} from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { IconButton } from "@/components/IconButton";
import { ScrollView } from "@/components/lists";
import { Modal } from "@/components/Modal";
import { FONTS, useTheme } from "@/theme";
import { partsOf } from "./longText";
import { MarkedText } from "./MarkedText";

/**
 * Handed to partsOf as the size of a part. Larger parts mean fewer growths, but more text to lay
 * out in each.
 */
const LINES_A_PART = 40;
/** About two screens. */
const FIRST_PARTS = 2;

interface WholeTextProps {
  body: string;
  isPlain?: boolean;
  onClose: () => void;
}

/**
 * A text that is too long for its chat. It is drawn as far as it is read, and in no list: a browser
 * doesn't scroll one that belongs to a row of another.
 */
export function WholeText({ body, isPlain, onClose }: WholeTextProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { top, bottom } = useSafeAreaInsets();
  // How many parts may be drawn. It only grows, so text that was scrolled past stays mounted.
  const [wanted, setWanted] = useState(FIRST_PARTS);
  // Cut again from the start at each growth. The index works as a key because the earlier parts
  // keep their places.
  const parts = useMemo(() => partsOf(body, LINES_A_PART, wanted), [body, wanted]);
  const { height: windowPx } = useWindowDimensions();
  const drawMore = () => {
    // Fewer parts than wanted means that the text has run out. With three parts in all, wanted
    // goes from 2 to 4, 3 is not 4, and growth ends. Several calls from one render set the same
    // number, so they add one step and not several.
    if (parts.length === wanted) setWanted(wanted + FIRST_PARTS);
  };
  const goOn = ({ nativeEvent }: NativeSyntheticEvent<NativeScrollEvent>) => {
    const { contentOffset, contentSize, layoutMeasurement } = nativeEvent;
    // What is still below the visible page. With a content of 3000, an offset of 1700 and a page
    // of 800, 500 are left; that is less than a page, so more is drawn before the reader gets to
    // the end.
    const leftPx = contentSize.height - contentOffset.y - layoutMeasurement.height;
    if (leftPx < layoutMeasurement.height) drawMore();
  };
  return (
    <Modal statusBarTranslucent visible animationType="slide" onRequestClose={onClose}>
      <View style={[styles.page, { paddingTop: top, backgroundColor: t.bg }]}>
        <View style={[styles.bar, { borderBottomColor: t.divider }]}>
          <IconButton t={t} icon="X" label={translate("common.close")} onPress={onClose} />
        </View>
        <ScrollView
          onScroll={goOn}
          scrollEventThrottle={50}
          onContentSizeChange={(_widthPx, contentPx) => {
            if (contentPx < 2 * windowPx) drawMore(); // a wide page may not scroll yet
          }}
          contentContainerStyle={[styles.text, { paddingBottom: bottom + 16 }]}
        >
          {parts.map((part, place) => (
            <MarkedText
              // biome-ignore lint/suspicious/noArrayIndexKey: the parts of a text keep their order
              key={place}
              t={t}
              body={part.replace(/\n$/, "")}
              isPlain={isPlain}
              selectable
              style={[styles.words, { color: t.text }]}
            />
          ))}
        </ScrollView>
      </View>
    </Modal>
  );
}

const styles = StyleSheet.create({
  page: { flex: 1 },
  bar: { minHeight: 52, justifyContent: "center", paddingHorizontal: 4, borderBottomWidth: 1 },
  text: { padding: 16 },
  words: { fontFamily: FONTS.regular, fontSize: 16, lineHeight: 23 },
});
