/*
 * Lays out the small parts of the kit one below the other: top bars, marks, buttons, a card and
 * figures. It holds no state, and its handlers do nothing, so each part stays in the look its
 * props give it. Parts with several looks appear once for each look shown, side by side or in
 * sequence, so that they can be compared. The labels come from the app's own translations and
 * therefore change length with the language.
 */
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { BackButton } from "@/components/BackButton";
import { ButtonRow } from "@/components/ButtonRow";
import { Card } from "@/components/Card";
import { ConstellationVisual } from "@/components/ConstellationVisual";
import { DialogButtons } from "@/components/DialogButtons";
import { GhostButton } from "@/components/GhostButton";
import { IconButton } from "@/components/IconButton";
import { OrvelMark } from "@/components/OrvelMark";
import { OrvelWord } from "@/components/OrvelWord";
import { PhotoButtons } from "@/components/PhotoButtons";
import { PrimaryButton } from "@/components/PrimaryButton";
import { SendButton } from "@/components/SendButton";
import { Stat } from "@/components/Stat";
import { TitleBadge } from "@/components/TitleBadge";
import { TopBar } from "@/components/TopBar";
import type { ThemePalette } from "@/theme";

/**
 * Stands in for the handlers the components ask for. Pressing still gives the visual response of a
 * button, but nothing follows.
 */
const nothing = () => {};

export function BasicsPage({ t }: { t: ThemePalette }) {
  // The prop `t` is the palette here, as throughout the kit, so the translation function of the
  // same name is renamed to `text`.
  const { t: text } = useTranslation();
  // The first bar takes as its title a text that the overlays page uses as the body of an alert,
  // next to bars with real titles. The three send buttons are one that may send, one that may not
  // and one that is busy; `canSend` is a function, so the answer is asked for and not handed over.
  // Buttons that share a line are given `full={false}`. The figures show that `val` takes a number
  // such as 12 as well as a string that is already formatted, such as "1,204".
  return (
    <View>
      <TopBar
        t={t}
        title={text("lockConfig.disablePanicMsg")}
        left={<BackButton t={t} onPress={nothing} />}
        right={<IconButton t={t} icon="Search" label={text("common.search")} onPress={nothing} />}
      />
      <TopBar
        t={t}
        title={text("groupPosts.title")}
        left={<BackButton t={t} onPress={nothing} />}
        right={<TitleBadge t={t} icon="Shield" label={text("groupPosts.adminOnly")} />}
      />
      <TopBar
        t={t}
        big
        title={text("scheduled.listTitle")}
        left={<IconButton t={t} icon="ChevronLeft" label={text("common.back")} onPress={nothing} />}
        right={<IconButton t={t} icon="Plus" label={text("common.add")} onPress={nothing} />}
      />
      <View style={styles.body}>
        <View style={styles.line}>
          <OrvelMark t={t} size={44} />
          <OrvelMark t={t} size={32} mono />
          <OrvelWord t={t} />
          <OrvelWord t={t} size={16} compact />
        </View>
        <PrimaryButton t={t} label={text("common.confirm")} onPress={nothing} />
        <PrimaryButton t={t} busy label={text("common.confirm")} onPress={nothing} />
        <GhostButton t={t} label={text("common.cancel")} onPress={nothing} />
        <View style={styles.line}>
          <PrimaryButton t={t} full={false} label={text("common.save")} onPress={nothing} />
          <GhostButton t={t} full={false} disabled label={text("common.retry")} onPress={nothing} />
        </View>
        <View style={styles.line}>
          <SendButton
            t={t}
            label={text("chat.sendAccessibilityLabel")}
            canSend={() => true}
            onSend={nothing}
          />
          <SendButton
            t={t}
            label={text("chat.sendAccessibilityLabel")}
            canSend={() => false}
            onSend={nothing}
          />
          <SendButton
            t={t}
            isBusy
            label={text("chat.sendAccessibilityLabel")}
            canSend={() => false}
            onSend={nothing}
          />
        </View>
        <ButtonRow>
          <GhostButton t={t} label={text("common.cancel")} onPress={nothing} />
          <PrimaryButton t={t} label={text("common.confirm")} onPress={nothing} />
        </ButtonRow>
        <DialogButtons t={t} onCancel={nothing} onDone={nothing} />
        <PhotoButtons t={t} onChoose={nothing} onRemove={nothing} />
        <Card t={t}>
          <AppText t={t} kind="label">
            {text("addContact.yourOrvelId")}
          </AppText>
          <AppText t={t} kind="mono">
            04H-MASW-9NF6
          </AppText>
        </Card>
        <View style={styles.line}>
          <Stat t={t} label={text("common.contacts")} val={12} />
          <Stat t={t} label={text("common.messages")} val="1,204" />
        </View>
        <View style={styles.centred}>
          <ConstellationVisual t={t} />
        </View>
      </View>
    </View>
  );
}

/**
 * `line` puts parts next to each other and centres them vertically, which keeps marks and buttons
 * of different heights on one axis.
 */
const styles = StyleSheet.create({
  body: { padding: 16, gap: 14 },
  centred: { alignItems: "center" },
  line: { flexDirection: "row", alignItems: "center", gap: 12 },
});
