import { useEffect, useState } from "react";
import { AccessibilityInfo } from "react-native";

/** What the system said last: a window that opens at once can't wait for its answer. */
let latest = false;
AccessibilityInfo.isReduceMotionEnabled().then(
  (value) => {
    latest = value;
  },
  () => {}, // unknown counts as off
);

/** Whether the user asked the system for fewer animations. */
export function useReduceMotion(): boolean {
  const [reduced, setReduced] = useState(latest);
  useEffect(() => {
    let mounted = true;
    const note = (value: boolean) => {
      latest = value;
      if (mounted) setReduced(value);
    };
    AccessibilityInfo.isReduceMotionEnabled().then(note, () => {});
    const subscription = AccessibilityInfo.addEventListener("reduceMotionChanged", note);
    return () => {
      mounted = false;
      subscription?.remove();
    };
  }, []);
  return reduced;
}
