import type { TabId } from "@/components/TabBar";
import type { RouteName } from "./routes";

/** What the back key does, and the gesture that stands for it. */

export interface BackPressContext {
  /** The lock, the required update or the missing network is on screen. */
  blockNav: boolean;
  /** A call is. */
  swallow: boolean;
  stackLen: number;
  topName?: RouteName;
  tab: TabId;
  isArchiveOpen?: boolean;
}

/** "system": what the phone does by itself, which is to leave the app. */
type BackPress = "swallow" | "system" | "pop" | "home";

export function resolveBackPress(context: BackPressContext): BackPress {
  const { swallow, blockNav, topName, stackLen, tab, isArchiveOpen } = context;
  if (swallow) return "swallow";
  if (blockNav || topName === "lock") return "system";
  if (stackLen > 0) return "pop";
  return tab === "home" && !isArchiveOpen ? "system" : "home";
}

export const swipeBackAllowed = (name: RouteName): boolean =>
  name !== "lock" && name !== "groupCall";

const MIN_SHARE_OF_WIDTH = 0.33;
const MIN_VELOCITY = 800;

export const shouldCompleteSwipeBack = (
  translationX: number,
  velocityX: number,
  width: number,
): boolean =>
  translationX > MIN_SHARE_OF_WIDTH * width || (velocityX > MIN_VELOCITY && translationX > 0);
