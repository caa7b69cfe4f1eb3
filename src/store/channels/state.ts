import type { StateCreator, StoreApi } from "zustand";
import type { ChannelHead, ChannelType } from "@/crypto/publicChannelStore";
import type { FeedPost, FeedProgress } from "@/types/feed";
import type { ApprovalActions } from "./approvals";
import type { CreationActions } from "./creation";
import type { DirectoryActions } from "./directory";
import type { FeedActions } from "./feedActions";
import type { HydrationActions } from "./hydration";
import type { JoiningActions } from "./joining";
import type { OwnerActions } from "./ownerActions";
import type { PostingActions } from "./posting";
import type { RemovalActions } from "./removal";

export interface SubscribedChannel {
  channelId: string;
  name: string;
  description: string;
  channelType: ChannelType;
  /** This phone has the key that signs for the channel. */
  owned: boolean;
  avatarHash: Uint8Array | null;
  /** Only what this key has signed changes anything. */
  channelEd25519PubB64: string | null;
}

export type ChannelDirectoryEntry = Omit<SubscribedChannel, "owned" | "channelEd25519PubB64">;

/** To an approval channel. */
export interface PendingApplication {
  channelId: string;
  name: string;
  /** The public half of the key pair that was made for it. */
  epkB64: string;
}

/** The `error` is a word of ours, the relay's reason, or what a failed request says. */
export type ChannelActionResult<Values = unknown> =
  ({ ok: true } & Values) | { ok: false; error?: string };

interface ChannelsData {
  /** Of the last load that succeeded. */
  directory: ChannelDirectoryEntry[];
  loadingDirectory: boolean;
  subscribed: SubscribedChannel[];
  hydrated: boolean;
  pendingApplications: PendingApplication[];
  /** By channel id, oldest first. One that is missing hasn't been read in this run. */
  feeds: Record<string, FeedPost[]>;
  /** The newest post that any profile of this phone has read. */
  heads: Record<string, ChannelHead>;
  /** Orvel IDs. */
  banned: Record<string, string[]>;
  /** Belongs to `feeds`, and changes with it. */
  progress: Record<string, FeedProgress>;
  /** Why the latest load of a channel has failed: a word as in `ChannelActionResult`. */
  troubles: Record<string, string>;
  /** Channel ids, once for each load that runs. */
  loading: readonly string[];
  /** Why channels have gone without the user's doing. Kept until the app ends. */
  endings: Record<string, ChannelEnding>;
}

export type ChannelEnding = "banned" | "deleted";

export type ChannelsState = ChannelsData &
  HydrationActions &
  DirectoryActions &
  CreationActions &
  JoiningActions &
  FeedActions &
  PostingActions &
  RemovalActions &
  OwnerActions &
  ApprovalActions;

export type ChannelsStore = Pick<StoreApi<ChannelsState>, "getState" | "setState">;
export type ActionsCreator<Actions> = StateCreator<ChannelsState, [], [], Actions>;

/** What the decoy sees. */
export const NO_CHANNELS = {
  subscribed: [],
  pendingApplications: [],
  feeds: {},
  heads: {},
  banned: {},
  progress: {},
  troubles: {},
  endings: {},
} satisfies Partial<ChannelsData>;

export const INITIAL_DATA: ChannelsData = {
  directory: [],
  loadingDirectory: false,
  hydrated: false,
  loading: [],
  ...NO_CHANNELS,
};

const NOBODY: readonly string[] = [];

/** The authors of posts that can't be read here: Orvel IDs, as far as anybody can tell. */
export const strangersIn =
  (channelId: string) =>
  ({ progress }: Pick<ChannelsData, "progress">): readonly string[] =>
    progress[channelId]?.strangers ?? NOBODY;

/** Posts that the relay has lost. */
export const lostIn =
  (channelId: string) =>
  ({ progress }: Pick<ChannelsData, "progress">): readonly string[] =>
    progress[channelId]?.lost ?? NOBODY;
