import { useRef, useState } from "react";
import { useMounted } from "@/components/useMounted";

/** A file may have to come from a relay first: meanwhile another tap does nothing. */
export function useFileOpening(open: () => Promise<void>): [isOpening: boolean, open: () => void] {
  const [isOpening, setOpening] = useState(false);
  const isBusy = useRef(false);
  const mounted = useMounted();
  const start = async () => {
    if (isBusy.current) return;
    isBusy.current = true;
    setOpening(true);
    await open().catch(() => {});
    isBusy.current = false;
    if (mounted.current) setOpening(false);
  };
  return [isOpening, () => void start()];
}
