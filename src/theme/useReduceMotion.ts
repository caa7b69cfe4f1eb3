import { AccessibilityInfo } from "react-native";
import { create } from "zustand";

/** Asked once for all: a window that opens at once can't wait for an answer. */
const useMotion = create(() => ({ isReduced: false }));
const note = (isReduced: boolean) => useMotion.setState({ isReduced });

AccessibilityInfo.isReduceMotionEnabled().then(note, () => {}); // unknown counts as off
AccessibilityInfo.addEventListener("reduceMotionChanged", note);

/** Whether the user asked the system for fewer animations. */
export const useReduceMotion = (): boolean => useMotion((s) => s.isReduced);
