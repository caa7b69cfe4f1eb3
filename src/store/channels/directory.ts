/*
 * Fetches the relay's list, keeps the channels whose manifests verify, and replaces the directory
 * in one step at the end. If the shown data has changed meanwhile, the result is dropped.
 */
import { listPublicChannels } from "@/api/publicChannels";
import { takeTurns } from "@/platform/time/takeTurns";
import { isRecord } from "@/utils/json";
import { rememberShownData } from "../shownData";
import { listedEntryOf, verifiedManifestFor } from "./entries";
import type { ActionsCreator, ChannelDirectoryEntry } from "./state";

export interface DirectoryActions {
  /** What the home relay lists. Fails when it doesn't answer; the last list stays then. */
  loadDirectory(): Promise<void>;
}

export const directoryActions: ActionsCreator<DirectoryActions> = (set) => ({
  loadDirectory: async () => {
    set({ loadingDirectory: true });
    const isStillShown = rememberShownData();
    try {
      const answer = await listPublicChannels();
      const listed = Array.isArray(answer?.channels) ? answer.channels.filter(isRecord) : [];
      // Keyed by id: a channel listed twice appears once, with the later manifest.
      const directory = new Map<string, ChannelDirectoryEntry>();
      const turns = takeTurns();
      for (const { signed_manifest_blob } of listed) {
        const manifest = verifiedManifestFor(signed_manifest_blob);
        if (manifest) directory.set(manifest.channelId, listedEntryOf(manifest));
        // Verifying is synchronous, so a long list gives way to other work after each entry.
        await turns();
      }
      if (isStillShown()) set({ directory: [...directory.values()] });
    } finally {
      set({ loadingDirectory: false });
    }
  },
});
