import { type ReactNode, useState } from "react";
import { ShownContext } from "@/components/shown";

/** Covers what stands in `Coverable`, as a call or a notice over the whole app does; in an `act`. */
export let cover = (_isCovered: boolean): void => {};

export function Coverable({ children }: { children: ReactNode }) {
  const [isCovered, setCovered] = useState(false);
  cover = setCovered;
  return <ShownContext value={!isCovered}>{children}</ShownContext>;
}
