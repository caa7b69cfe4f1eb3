/*
 * Draws identicons, avatars and a QR code from fixed samples, so that the same input gives
 * pictures that can be compared between palettes. Seeds, names, a group and a photo each take a
 * different way into the avatar.
 */
import { StyleSheet, View } from "react-native";
import { Avatar } from "@/components/Avatar";
import { BrandedQR } from "@/components/BrandedQR";
import { Identicon } from "@/components/Identicon";
import type { ThemePalette } from "@/theme";
import { SAMPLE_PHOTO } from "../samplePicture";

/**
 * Short, long and non-Latin seeds. They also serve as React keys, so each may stand here only
 * once.
 */
const SEEDS = ["abc", "alice", "bob", "group_1", "channel", "漢字", ""];
/**
 * Covers accents, Cyrillic, an emoji in front and a name that looks like a picture address. It is
 * mapped twice below, which is fine for the keys, as each array has its own.
 */
const NAMES = ["Bob", "élodie", "Жанна", "🦊 Fox", "", "http://example.org/a.png"];

export function PicturesPage({ t }: { t: ThemePalette }) {
  return (
    <View style={styles.page}>
      <View style={styles.line}>
        {SEEDS.map((seed) => (
          <Identicon key={seed} seed={seed} />
        ))}
        <Identicon seed="abc" size={72} rounded color={t.accent} />
      </View>
      <View style={styles.line}>
        {SEEDS.map((seed) => (
          <Avatar key={seed} t={t} seed={seed} name="Seed" />
        ))}
        <Avatar t={t} seed="abc" color="#c0567a" size={72} />
      </View>
      <View style={styles.line}>
        {NAMES.map((name) => (
          <Avatar key={name} t={t} name={name} />
        ))}
        {NAMES.map((name) => (
          <Avatar key={name} t={t} name={name} color="#4a63c8" size={56} />
        ))}
      </View>
      <View style={styles.line}>
        <Avatar t={t} group />
        <Avatar t={t} group color="#c0567a" size={72} />
        <Avatar t={t} photoUri={SAMPLE_PHOTO} size={96} />
      </View>
      <BrandedQR value="corvane://v1/04H-MASW-9NF6/ASNFZ4mrzQ%3D%3D" />
    </View>
  );
}

const styles = StyleSheet.create({
  page: { padding: 16, gap: 24 },
  line: { flexDirection: "row", flexWrap: "wrap", alignItems: "center", gap: 12 },
});
