import type { HostInstance } from "react-native";

/** Where a screen reader is on a page. */
export interface ReaderFocus {
  /** For what lies around the page: tells what the reader clicks on. */
  onClicks(tell: (view: HostInstance) => void): object;
  /** Nothing happens if the view is gone. */
  moveTo(view: HostInstance): void;
}
