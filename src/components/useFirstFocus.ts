import { type RefObject, useEffect, useRef } from "react";
import type { TextInputInstance } from "react-native";
import { FIRST_FOCUS_DELAY_MS } from "@/platform/firstFocus";

interface FirstFocus {
  ref: RefObject<TextInputInstance | null>;
  autoFocus: boolean;
}

/** For a `TextInput` that is to be written in as soon as it is there. */
export function useFirstFocus(isWanted: boolean): FirstFocus {
  const ref = useRef<TextInputInstance>(null);
  useEffect(() => {
    if (!isWanted || FIRST_FOCUS_DELAY_MS === null) return;
    const timer = setTimeout(() => ref.current?.focus(), FIRST_FOCUS_DELAY_MS);
    return () => clearTimeout(timer);
  }, [isWanted]);
  return { ref, autoFocus: isWanted && FIRST_FOCUS_DELAY_MS === null };
}
