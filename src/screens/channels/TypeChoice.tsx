/*
 * Draws the channel types as a radio group, each option with its name and a description.
 * `TYPE_KEYS` is the one source: its keys give the options and their order, its values the texts.
 * The component keeps no choice of its own, so a tap shows only once the caller passes the new
 * `value` back.
 */
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import type { ChannelType } from "@/crypto/publicChannelStore";
import type { ThemePalette } from "@/theme";

/**
 * `Record` demands an entry for each `ChannelType`. Each value is also the stem of a second key:
 * `channels.typeOpen` needs `channels.typeOpenDesc` beside it in the translations.
 */
export const TYPE_KEYS: Record<ChannelType, string> = {
  open: "channels.typeOpen",
  readonly: "channels.typeReadonly",
  moderated: "channels.typeModerated",
  approval: "channels.typeApproval",
};

interface TypeChoiceProps {
  t: ThemePalette;
  value: ChannelType;
  /**
   * Also called for a tap on the type that is already chosen.
   */
  onChange: (type: ChannelType) => void;
}

/** Who may read and post. */
export function TypeChoice({ t, value, onChange }: TypeChoiceProps) {
  const { t: translate } = useTranslation();
  return (
    <View role="radiogroup" style={styles.options}>
      {(Object.keys(TYPE_KEYS) as ChannelType[]).map((type) => {
        const isChosen = type === value;
        return (
          <Pressable
            key={type}
            role="radio"
            aria-checked={isChosen}
            onPress={() => onChange(type)}
            style={[
              styles.option,
              {
                borderRadius: t.radius,
                backgroundColor: t.surface,
                borderColor: isChosen ? t.accent : t.border,
              },
            ]}
          >
            <View style={styles.texts}>
              <AppText t={t} kind="strong">
                {translate(TYPE_KEYS[type])}
              </AppText>
              <AppText t={t} kind="secondary">
                {translate(`${TYPE_KEYS[type]}Desc`)}
              </AppText>
            </View>
            {isChosen ? <Icon name="CheckCircle" size={20} color={t.accent} /> : null}
          </Pressable>
        );
      })}
    </View>
  );
}

const styles = StyleSheet.create({
  options: { gap: 8 },
  option: {
    flexDirection: "row",
    alignItems: "center",
    gap: 12,
    minHeight: 60,
    borderWidth: 1,
    paddingHorizontal: 16,
    paddingVertical: 10,
  },
  texts: { flex: 1 },
});
