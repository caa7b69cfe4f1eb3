import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, useWindowDimensions, View } from "react-native";
import { useBackStep } from "@/components/backSteps";
import { IconButton } from "@/components/IconButton";
import { TOUCH_SIZE } from "@/components/metrics";
import { NewButtons } from "@/components/NewButtons";
import { TextField } from "@/components/TextField";
import { useTheme } from "@/theme";
import type { ChatSearch } from "./useChatSearch";

interface ChatBarProps {
  search: ChatSearch;
  onBack: () => void;
  /** Whom the chat is with. */
  children: ReactNode;
  avatar: ReactNode;
  onTitle: () => void;
  buttons?: ReactNode;
}

/** Four buttons, the avatar, and the room around them. */
const BESIDE_NAME_PX = 4 * TOUCH_SIZE + 56;
/** Below it nothing could be read of a name. */
const MIN_NAME_PX = 70;

/** Over a conversation. The search takes the place of everything but the way back. */
export function ChatBar(props: ChatBarProps) {
  const { search, onBack, children, avatar, onTitle, buttons } = props;
  const { t } = useTheme();
  const { width, fontScale } = useWindowDimensions();
  const hasAvatar = (width - BESIDE_NAME_PX) / fontScale >= MIN_NAME_PX;
  const { t: translate } = useTranslation();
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
            placeholder={translate("chat.searchPlaceholder")}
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
            {children}
          </Pressable>
          <IconButton
            t={t}
            icon="Search"
            label={translate("chat.searchMessages")}
            onPress={search.open}
          />
          {buttons}
        </NewButtons>
      )}
    </View>
  );
}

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
    paddingVertical: 5,
  },
});
