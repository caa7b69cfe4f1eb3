import { useEffect, useRef } from "react";
import { recoverPhoto } from "@/screens/media/awaitedPhoto";

/**
 * Looks once in each window, before the user can open its camera. `isOpen`: nothing covers the app.
 */
export function useAwaitedPhoto(isOpen: boolean): void {
  const hasLooked = useRef(false);
  useEffect(() => {
    if (!isOpen || hasLooked.current) return;
    hasLooked.current = true;
    void recoverPhoto().catch(() => {});
  }, [isOpen]);
}
