import type { AccessibilityActionEvent, GestureResponderEvent } from "react-native";

interface MenuEvent {
  isDefaultPrevented(): boolean;
  preventDefault(): void;
}

/**
 * What a long press does, also for a screen reader, which names it, and for a keyboard: by its key for
 * menus. Only browsers tell of that one.
 */
export const longPress = (label: string, open: () => void): object => ({
  onLongPress: open,
  accessibilityActions: [{ name: "longpress", label }],
  onAccessibilityAction: ({ nativeEvent }: AccessibilityActionEvent) => {
    if (nativeEvent.actionName === "longpress") open();
  },
  onContextMenu: (event: MenuEvent) => {
    if (event.isDefaultPrevented()) return; // a finger's long press
    event.preventDefault();
    open();
  },
});

/** For `onPress` of what does nothing at a tap: keys and screen readers have no place on the screen. */
export const unlessTouched =
  (open: () => void) =>
  (event: GestureResponderEvent): void => {
    const from: object = event.nativeEvent ?? event;
    if ("key" in from || !("pageX" in from)) open();
  };
