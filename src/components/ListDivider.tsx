import { View } from "react-native";
import { useTheme } from "@/theme";

/**
 * The line between two rows of a list, from where their texts begin. What a list is given must be a component
 * that stands outside of all others: with another one each time, it would make all its lines anew.
 */
export function ListDivider({ marginLeft }: { marginLeft: number }) {
  const { t } = useTheme();
  return <View style={{ height: 1, marginLeft, backgroundColor: t.divider }} />;
}
