import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, View } from "react-native";
import { IconButton } from "@/components/IconButton";
import { TextField } from "@/components/TextField";
import { useTheme } from "@/theme";
import type { ChatSearch } from "./useChatSearch";

interface ChatBarProps {
  search: ChatSearch;
  onBack: () => void;
  /** Whom the chat is with. */
  children: ReactNode;
  onTitle: () => void;
  buttons?: ReactNode;
}

/** Over a conversation. The search takes the place of everything but the way back. */
export function ChatBar({ search, onBack, children, onTitle, buttons }: ChatBarProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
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
        <>
          <Pressable role="button" onPress={onTitle} style={styles.title}>
            {children}
          </Pressable>
          <IconButton
            t={t}
            icon="Search"
            label={translate("chat.searchMessages")}
            onPress={search.open}
          />
          {buttons}
        </>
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
  title: {
    flex: 1,
    flexDirection: "row",
    alignItems: "center",
    gap: 10,
    minHeight: 52,
    paddingVertical: 5,
  },
});
