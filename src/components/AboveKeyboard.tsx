import { createContext, type ReactNode, useContext, useEffect, useState } from "react";
import { Keyboard, KeyboardAvoidingView, type StyleProp, type ViewStyle } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";

/** How far below the status bar the screens begin: a running call can have a bar above them. */
export const RoomAbove = createContext(0);

interface AboveKeyboardProps {
  /** Without a bottom padding, which the keyboard's room would replace. */
  style: StyleProp<ViewStyle>;
  /** Leave room for the navigation bar at their end: an open keyboard lies over that. */
  children: ReactNode;
  /** It has a window of its own. */
  isModal?: boolean;
}

/** Ends where an open keyboard begins. For a whole screen, below the status bar. */
export function AboveKeyboard({ style, children, isModal = false }: AboveKeyboardProps) {
  const roomAbove = useContext(RoomAbove);
  const { top, bottom } = useSafeAreaInsets();
  const isOpen = useKeyboardOpen();
  return (
    <KeyboardAvoidingView
      behavior="padding"
      enabled={isOpen} // or it would take the navigation bar for a rest of the keyboard
      keyboardVerticalOffset={top - bottom + (isModal ? 0 : roomAbove)}
      style={style}
    >
      {children}
    </KeyboardAvoidingView>
  );
}

function useKeyboardOpen(): boolean {
  const [isOpen, setOpen] = useState(() => Keyboard.isVisible());
  useEffect(() => {
    const subscriptions = [
      Keyboard.addListener("keyboardDidShow", () => setOpen(true)),
      Keyboard.addListener("keyboardDidHide", () => setOpen(false)),
    ];
    return () => {
      for (const subscription of subscriptions) subscription.remove();
    };
  }, []);
  return isOpen;
}
