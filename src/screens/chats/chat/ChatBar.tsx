/*
 * Lays out the bar over a conversation: a back button, then either a search field or a pressable
 * title with buttons after it. ChatSearch decides which: its isOpen switches the branches, its
 * open, setText and end are wired to the controls, and no search state is kept here. The caller
 * supplies name, about, avatar and buttons as ready nodes, so the bar decides their place but not
 * their content. Window width, font scale and useLargeText pick the layout.
 */
import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, useWindowDimensions, View } from "react-native";
import { useBackStep } from "@/components/backSteps";
import { IconButton } from "@/components/IconButton";
import { TOUCH_SIZE } from "@/components/metrics";
import { NewButtons } from "@/components/NewButtons";
import { TextField } from "@/components/TextField";
import { useLargeText } from "@/components/useLargeText";
import { useTheme } from "@/theme";
import type { ChatSearch } from "./useChatSearch";

interface ChatBarProps {
  search: ChatSearch;
  onBack: () => void;
  /** Whom the chat is with. */
  name: ReactNode;
  /** Under the name. */
  about: ReactNode;
  avatar: ReactNode;
  onTitle: () => void;
  /**
   * Stands after the search button and goes away with it while the search is open. There is room
   * for two: BESIDE_NAME_PX counts back, search and two more, and besideButtons keeps 3 *
   * TOUCH_SIZE free for search and the same two.
   */
  buttons?: ReactNode;
}

/** Four buttons, the avatar, and the room around them. */
const BESIDE_NAME_PX = 4 * TOUCH_SIZE + 56;
/** Below it nothing could be read of a name. */
const MIN_NAME_PX = 70;
/**
 * Shared by the title's vertical padding and the bottom offset of the buttons laid over it, so
 * with large text both end at the same height. Change it in one place only.
 */
const TITLE_EDGE_PX = 5;

/**
 * Over a conversation. The search takes the place of everything but the way back. Large letters of a name
 * have the whole width, and the buttons stand beside what is under it.
 */
export function ChatBar(props: ChatBarProps) {
  const { search, onBack, name, about, avatar, onTitle, buttons } = props;
  const { t } = useTheme();
  const { width, fontScale } = useWindowDimensions();
  // Dividing by fontScale measures the room left in unscaled letters. At scale 1 the name needs 70
  // px beside everything else, at scale 2 it needs 140 px, and with less the avatar is dropped to
  // make room.
  const hasAvatar = (width - BESIDE_NAME_PX) / fontScale >= MIN_NAME_PX;
  const isLarge = useLargeText();
  const { t: translate } = useTranslation();
  // Called on each render, as hooks must be. With the search closed it gets undefined, and with it
  // open the same end that the X button calls.
  useBackStep(search.isOpen ? search.end : undefined);
  return (
    <View style={[styles.bar, { borderBottomColor: t.divider }]}>
      <IconButton t={t} icon="ArrowLeft" label={translate("common.back")} onPress={onBack} />
      {search.isOpen ? (
        <>
          <TextField
            t={t}
            autoFocus
            keyboard="search"
            placeholder={translate(isLarge ? "common.search" : "chat.searchPlaceholder")}
            value={search.text}
            onChange={search.setText}
            style={styles.search}
          />
          <IconButton t={t} icon="X" label={translate("chat.closeSearch")} onPress={search.end} />
        </>
      ) : (
        <NewButtons style={styles.beside}>
          <Pressable role="button" onPress={onTitle} style={styles.title}>
            {hasAvatar ? avatar : null}
            <View style={styles.texts}>
              {name}
              <View style={isLarge && styles.besideButtons}>{about}</View>
            </View>
          </Pressable>
          <View style={[styles.buttons, isLarge && styles.underName]}>
            <IconButton
              t={t}
              icon="Search"
              label={translate("chat.searchMessages")}
              onPress={search.open}
            />
            {buttons}
          </View>
        </NewButtons>
      )}
    </View>
  );
}

/**
 * underName takes the buttons out of the row, so the title gets the full width, and besideButtons
 * pads the line under the name to keep its words from running beneath them.
 */
const styles = StyleSheet.create({
  bar: {
    flexDirection: "row",
    alignItems: "center",
    minHeight: 60,
    paddingHorizontal: 4,
    borderBottomWidth: 1,
  },
  search: { flex: 1 },
  beside: { flex: 1, flexDirection: "row", alignItems: "center", gap: 0 },
  title: {
    flex: 1,
    flexDirection: "row",
    alignItems: "center",
    gap: 10,
    minHeight: 52,
    paddingVertical: TITLE_EDGE_PX,
  },
  texts: { flex: 1, gap: 1 },
  besideButtons: {
    minHeight: TOUCH_SIZE,
    justifyContent: "center",
    paddingRight: 3 * TOUCH_SIZE,
  },
  buttons: { flexDirection: "row" },
  underName: { position: "absolute", right: 0, bottom: TITLE_EDGE_PX },
});
