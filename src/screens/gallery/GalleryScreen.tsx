/*
 * Frames the sample pages of the component kit with a top bar, a row of page names and a tab bar.
 * The chips in the top bar change the language of the whole app and the button beside them
 * switches the palette. Each page gets that palette as a prop, so it is drawn anew in the new
 * colours. Which page is open and which tab is marked are kept here and don't affect each other.
 */
import { type ComponentType, useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { IconButton } from "@/components/IconButton";
import { ScrollView } from "@/components/lists";
import { TabBar, type TabId } from "@/components/TabBar";
import { TopBar } from "@/components/TopBar";
import { useMessages } from "@/store/messages";
import { type ThemePalette, useTheme } from "@/theme";
import { SUPPORTED_LOCALES } from "@/types/locale";
import { BasicsPage } from "./pages/BasicsPage";
import { IconsPage } from "./pages/IconsPage";
import { OverlaysPage } from "./pages/OverlaysPage";
import { PicturesPage } from "./pages/PicturesPage";
import { RowsPage } from "./pages/RowsPage";
import { StickersPage } from "./pages/StickersPage";
import { TextPage } from "./pages/TextPage";

/**
 * The keys are both the labels of the chips and the values of the page state, and their order is
 * the order on screen. A new page needs only an entry here.
 */
const PAGES: Record<string, ComponentType<{ t: ThemePalette }>> = {
  Basics: BasicsPage,
  Text: TextPage,
  Rows: RowsPage,
  Pictures: PicturesPage,
  Stickers: StickersPage,
  Overlays: OverlaysPage,
  Icons: IconsPage,
};

/** For the badges of the tab bar. */
const UNREAD = { alice: 3, group_1: 120 };

/** Every part of the kit, to be looked at in both palettes and all languages. */
export function GalleryScreen() {
  const { t, dark, toggle } = useTheme();
  const { i18n } = useTranslation();
  // Has to be a key of PAGES for its chip to be marked as chosen.
  const [page, setPage] = useState("Basics");
  // Only moves the mark in the tab bar; no other content depends on it.
  const [tab, setTab] = useState<TabId>("home");
  // The lookup is by plain string, so an unknown name falls back to the basics page instead of
  // rendering undefined, which React would refuse.
  const Page = PAGES[page] ?? BasicsPage;
  // Runs once after mounting. The sample counts replace the unread counts in the store, while its
  // other fields stay, since setState merges at the top level.
  useEffect(() => useMessages.setState({ unreadCounts: UNREAD }), []);
  return (
    <View style={[styles.screen, { backgroundColor: t.bg }]}>
      <TopBar
        t={t}
        big
        title="Gallery"
        right={
          <>
            {SUPPORTED_LOCALES.map((code) => (
              <Chip
                key={code}
                t={t}
                label={code.toUpperCase()}
                chosen={i18n.language === code}
                onPress={() => void i18n.changeLanguage(code)}
              />
            ))}
            <IconButton t={t} icon={dark ? "Sun" : "Moon"} label="Palette" onPress={toggle} />
          </>
        }
      />
      <ScrollView horizontal style={styles.chips} showsHorizontalScrollIndicator={false}>
        {Object.keys(PAGES).map((name) => (
          <Chip
            key={name}
            t={t}
            label={name}
            chosen={name === page}
            onPress={() => setPage(name)}
          />
        ))}
      </ScrollView>
      <ScrollView style={styles.page} contentContainerStyle={styles.content}>
        <Page t={t} />
      </ScrollView>
      <TabBar t={t} current={tab} onChange={setTab} onCreateProfile={() => {}} />
    </View>
  );
}

interface ChipProps {
  t: ThemePalette;
  label: string;
  chosen: boolean;
  onPress: () => void;
}

/**
 * Used for languages and for pages alike. Being chosen shows in the colour only, so the width of a
 * chip doesn't change when it is picked.
 */
function Chip({ t, label, chosen, onPress }: ChipProps) {
  return (
    <Pressable role="button" aria-label={label} onPress={onPress} style={styles.chip}>
      <AppText t={t} kind="secondary" color={chosen ? t.accent : t.textDim}>
        {label}
      </AppText>
    </Pressable>
  );
}

/**
 * The chip row neither grows nor shrinks and so keeps the height of its 44 point chips, while the
 * page with flex 1 takes the space that is left.
 */
const styles = StyleSheet.create({
  screen: { flex: 1 },
  chips: { flexGrow: 0, flexShrink: 0, paddingHorizontal: 8 },
  chip: {
    minWidth: 44,
    height: 44,
    paddingHorizontal: 8,
    borderRadius: 8,
    alignItems: "center",
    justifyContent: "center",
  },
  page: { flex: 1 },
  content: { paddingBottom: 24 },
});
