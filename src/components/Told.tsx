import { type ReactNode, useEffect } from "react";
import { AccessibilityInfo } from "react-native";
import { useIsSeen } from "./shown";

interface ToldProps {
  words: string;
  /** The text that says them. */
  children: ReactNode;
}

/**
 * A screen reader tells of the text when it comes, and when it changes. Browsers do that by its role or
 * `aria-live`; Android's texts know neither.
 */
export function Told({ words, children }: ToldProps) {
  const isSeen = useIsSeen();
  const withoutNumbers = words.replace(/\d+/g, ""); // a countdown is told once
  // biome-ignore lint/correctness/useExhaustiveDependencies: see above
  useEffect(() => {
    if (isSeen && words) AccessibilityInfo.announceForAccessibility(words);
  }, [withoutNumbers]);
  return children;
}
