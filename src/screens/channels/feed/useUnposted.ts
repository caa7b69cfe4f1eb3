import { useState } from "react";
import { useStore } from "zustand";
import { type Unposted, unpostedStore, unpostedTo } from "@/store/channels/unposted";

/** Of the profile for which the page was opened, also where a post ends after the page has gone. */
export function useUnposted(channelId: string) {
  const [store] = useState(unpostedStore);
  const now = () => unpostedTo(channelId)(store.getState());
  return {
    unposted: useStore(store, unpostedTo(channelId)),
    /** It may not be drawn yet. */
    now,
    change: (changes: Partial<Unposted>) =>
      store.setState({ [channelId]: { ...now(), ...changes } }),
  };
}
