import { create } from "zustand";
import { approvalActions } from "./channels/approvals";
import { creationActions } from "./channels/creation";
import { directoryActions } from "./channels/directory";
import { feedActions } from "./channels/feedActions";
import { forgetRefreshed, hydrationActions } from "./channels/hydration";
import { joiningActions } from "./channels/joining";
import { ownerActions } from "./channels/ownerActions";
import { postingActions } from "./channels/posting";
import { removalActions } from "./channels/removal";
import { type ChannelsState, INITIAL_DATA, NO_CHANNELS } from "./channels/state";
import { isDuress } from "./shownData";

export type { ChannelDraft } from "./channels/creation";
export type { ChannelInfoPatch } from "./channels/ownerActions";
export type { PendingJoin } from "./channels/relay";
export type {
  ChannelActionResult,
  ChannelDirectoryEntry,
  PendingApplication,
  SubscribedChannel,
} from "./channels/state";
export { lostIn, strangersIn } from "./channels/state";

/**
 * Public channels. All profiles of this phone follow the same ones; what each has read of them lies
 * in its own database. In duress mode there are none, and only the directory can be loaded.
 */
export const useChannels = create<ChannelsState>()((...store) => ({
  ...INITIAL_DATA,
  ...hydrationActions(...store),
  ...directoryActions(...store),
  ...creationActions(...store),
  ...joiningActions(...store),
  ...feedActions(...store),
  ...postingActions(...store),
  ...removalActions(...store),
  ...ownerActions(...store),
  ...approvalActions(...store),
}));

/**
 * For another profile, which reads its own, or for the decoy, which has no channels. After it they have to be
 * read first: until then nobody can say that the user isn't in one.
 */
export const emptyFeeds = (): void =>
  useChannels.setState({
    ...(isDuress()
      ? NO_CHANNELS
      : { hydrated: false, feeds: {}, progress: {}, troubles: {}, endings: {} }),
    directory: [], // the other profile may live on another relay
  });

/** What can't be read now is read the next time. */
export const loadChannels = (): void =>
  void useChannels
    .getState()
    .hydrateSubscribed()
    .catch(() => {});

/** For a wipe. */
export function forgetChannels(): void {
  forgetRefreshed();
  useChannels.setState(INITIAL_DATA);
}
