/*
 * Draws the user's own avatar, name and id as one large button. What a press does is up to the
 * caller, while the content comes straight from the identity store, so an edited name or picture
 * shows up without new props.
 */
import { Pressable, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Avatar } from "@/components/Avatar";
import { Icon } from "@/components/Icon";
import { useIdentity } from "@/store/identity";
import { useTheme } from "@/theme";

export function ProfileCard({ onPress }: { onPress: () => void }) {
  const { t } = useTheme();
  // The identity can be missing: the avatar then gets no seed and dashes take the place of the id.
  const { identity, displayName, avatarColor, avatarImage } = useIdentity();
  // The pressed style comes last so that its background replaces the normal one. The name gives up
  // its heading role because it is part of the button.
  return (
    <Pressable
      role="button"
      onPress={onPress}
      style={({ pressed }) => [
        styles.card,
        { backgroundColor: t.surface, borderColor: t.border, borderRadius: t.radius },
        pressed && { backgroundColor: t.surface2 },
      ]}
    >
      <Avatar
        t={t}
        size={56}
        name={displayName}
        color={avatarColor}
        photoUri={avatarImage}
        seed={identity?.publicKeyB64}
      />
      <View style={styles.texts}>
        <AppText t={t} kind="heading" role="none" numberOfLines={1}>
          {displayName}
        </AppText>
        <AppText t={t} kind="mono" color={t.textDim}>
          {identity?.orvelId ?? "— — —"}
        </AppText>
      </View>
      <Icon name="ChevronRight" size={18} color={t.textFaint} />
    </Pressable>
  );
}

const styles = StyleSheet.create({
  card: {
    flexDirection: "row",
    alignItems: "center",
    gap: 14,
    marginHorizontal: 16,
    marginVertical: 10,
    padding: 16,
    borderWidth: 1,
  },
  texts: { flex: 1, gap: 2 },
});
