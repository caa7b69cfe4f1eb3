import { StyleSheet, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { GroupCallScreen } from "@/screens/calls/group/GroupCallScreen";
import { useTheme } from "@/theme";

/** Among the app's pages, where nothing else keeps it above the phone's own buttons. */
export function GroupCallPlace({ onClose }: { onClose: () => void }) {
  const { t } = useTheme();
  const { bottom } = useSafeAreaInsets();
  return (
    <View style={[styles.place, { paddingBottom: bottom, backgroundColor: t.bg }]}>
      <GroupCallScreen onClose={onClose} />
    </View>
  );
}

const styles = StyleSheet.create({ place: { flex: 1 } });
