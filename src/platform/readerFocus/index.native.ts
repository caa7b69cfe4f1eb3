import { AccessibilityInfo, type HostInstance } from "react-native";
import type { ReaderFocus } from "./types";

/** Only a screen reader and a keyboard click on a phone: fingers touch. */
export const readerFocus: ReaderFocus = {
  onClicks: (tell) => ({
    onClickCapture: ({ target }: { target: HostInstance }) => tell(target),
  }),
  moveTo: (view) => AccessibilityInfo.sendAccessibilityEvent(view, "focus"),
};
