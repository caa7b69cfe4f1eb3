import { useEffect, useState } from "react";
import { copySensitiveText } from "@/platform/clipboard/copying";

/** For a control that copies, and shows for a moment that it has. A copy that fails shows nothing. */
export function useCopy(shownMs: number) {
  const [copied, setCopied] = useState(false);
  useEffect(() => {
    if (!copied) return;
    const timer = setTimeout(() => setCopied(false), shownMs);
    return () => clearTimeout(timer);
  }, [copied, shownMs]);
  const copy = (text: string): void =>
    void copySensitiveText(text).then(
      () => setCopied(true),
      () => {},
    );
  return { copied, copy };
}
