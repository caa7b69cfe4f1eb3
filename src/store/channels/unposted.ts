import { createStore } from "zustand";
import { perProfile } from "@/db/local";
import { discardFiles } from "@/platform/files/discardFiles";

/**
 * What the user posts to a channel, until it stands there. It outlasts the page, so that nobody
 * loses it or sends it twice, but not the app: the next start deletes its files. The text is kept as a draft.
 */

export interface VoiceNote {
  /** The same for each try. */
  id: string;
  file: string;
  durationMs: number;
  isSending: boolean;
}

export interface PostPicture {
  path: string;
  w: number;
  h: number;
}

export interface Unposted {
  /** The text, the picture or both. */
  isSending: boolean;
  /** It is here before its first try, too, but goes with the page then. */
  picture: PostPicture | null;
  /** There was a first try. */
  isTried: boolean;
  /** How many GIFs and stickers are on their way. */
  picked: number;
  notes: readonly VoiceNote[];
}

const NOTHING: Unposted = {
  isSending: false,
  picture: null,
  isTried: false,
  picked: 0,
  notes: [],
};

const discard = ({ picture, notes }: Unposted): void =>
  discardFiles([...(picture ? [picture.path] : []), ...notes.map(({ file }) => file)]);

/** By channel id. Whoever waits for a post keeps the store: the post is that profile's. */
export const unpostedStore = perProfile(
  () => createStore<Record<string, Unposted>>(() => ({})),
  (store) => Object.values(store.getState()).forEach(discard),
);

export const unpostedTo =
  (channelId: string) =>
  (all: Record<string, Unposted>): Unposted =>
    all[channelId] ?? NOTHING;

/** For a channel that the user isn't in any more. What is on its way ends by itself. */
export function discardUnposted(channelId: string): void {
  const store = unpostedStore();
  const unposted = unpostedTo(channelId)(store.getState());
  discard(unposted);
  store.setState({ [channelId]: { ...unposted, picture: null, notes: [] } });
}
