import { useCallback, useMemo, useRef, useState } from "react";
import type { LayoutChangeEvent } from "react-native";
import type { Picture } from "@/platform/pictures/types";
import { type Place, placeOf, type Size } from "./place";

interface Incoming {
  uri: string;
  onLoad: () => void;
}

export interface StageState {
  size: Size | null;
  shown: Picture | null;
  /** On its way into the place of the other, which stays until this one can be seen. */
  incoming: Incoming | null;
  place: Place | null;
  onLayout: (event: LayoutChangeEvent) => void;
}

/** `show` ends when the picture is on the stage. What lay on the other is to be taken away then. */
export function useStage(): StageState & {
  show: (uri: string, sizeInPixels: Size | Promise<Size>) => Promise<void>;
} {
  const [size, setSize] = useState<Size | null>(null);
  const [shown, setShown] = useState<Picture | null>(null);
  const [incoming, setIncoming] = useState<Incoming | null>(null);
  const shownUri = useRef<string | null>(null);
  const place = useMemo(() => (shown && size ? placeOf(shown, size) : null), [shown, size]);

  const show = useCallback(async (uri: string, sizeInPixels: Size | Promise<Size>) => {
    if (uri === shownUri.current) return;
    const loading = new Promise<void>((onLoad) => setIncoming({ uri, onLoad }));
    try {
      const [{ width, height }] = await Promise.all([sizeInPixels, loading]);
      shownUri.current = uri;
      setShown({ uri, width, height });
    } finally {
      setIncoming(null);
    }
  }, []);
  const onLayout = ({ nativeEvent }: LayoutChangeEvent) => {
    const { width, height } = nativeEvent.layout;
    if (width > 0 && height > 0) setSize({ width, height });
  };
  return { size, shown, incoming, place, onLayout, show };
}
