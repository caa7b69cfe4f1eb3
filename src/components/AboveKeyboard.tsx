import { createContext, type ReactNode, useContext, useEffect, useState } from "react";
import { Keyboard, type StyleProp, View, type ViewStyle } from "react-native";

const KeyboardRoom = createContext(0);

/** Knows what the keyboard covers. Stands at the root, which begins anew with each window. */
export function KeyboardRoomProvider({ children }: { children: ReactNode }) {
  const [room, setRoom] = useState(0);
  useEffect(() => {
    const subscriptions = [
      // Without the navigation bar, over which it lies too. One that floats covers less than that.
      Keyboard.addListener("keyboardDidShow", ({ endCoordinates }) =>
        setRoom(Math.max(0, endCoordinates.height)),
      ),
      Keyboard.addListener("keyboardDidHide", () => setRoom(0)),
    ];
    return () => {
      for (const subscription of subscriptions) subscription.remove();
    };
  }, []);
  return <KeyboardRoom value={room}>{children}</KeyboardRoom>;
}

export interface AboveKeyboardProps {
  /** Without a bottom padding, which the keyboard's room replaces. */
  style: StyleProp<ViewStyle>;
  /** Leave room for the navigation bar at their end: an open keyboard lies over that. */
  children: ReactNode;
}

/** Ends where an open keyboard begins. Reaches down to the end of its window, which Android leaves as it is. */
export function AboveKeyboard({ style, children }: AboveKeyboardProps) {
  return (
    // React Native takes out a view that it doesn't need any more: a field in it would lose the focus.
    <View collapsable={false} style={[style, { paddingBottom: useContext(KeyboardRoom) }]}>
      {children}
    </View>
  );
}
