/*
 * Turns pending applications into subscriptions. For each one the relay is asked for its state; an
 * approved one brings a sealed capability, which opens the channel's content key once the newest
 * manifest has been checked. An answer that is undecided or can't be used changes nothing, so a
 * later call begins again with the same question.
 */
import { deriveChannelDeliveryToken, openApprovalCapability } from "@/crypto/channels";
import type { Identity } from "@/crypto/identity";
import { deleteJoinRequest, getJoinRequest, saveChannelSecrets } from "@/crypto/publicChannelStore";
import { tryFromB64 } from "@/utils/encoding";
import { isText, parseRecord } from "@/utils/json";
import { entryOf } from "./entries";
import { guardSteps } from "./guards";
import { openContentKey, subscribe } from "./joining";
import { newestManifest } from "./manifests";
import { pullFirstPage } from "./pulls";
import { channelRelay } from "./relay";
import type { ActionsCreator, ChannelsStore, PendingApplication } from "./state";

export interface ApprovalActions {
  /** Asks for the owners' answers, and joins where the user is let in. */
  checkApprovals(identity: Identity): Promise<void>;
}

function endApplication({ setState }: ChannelsStore, { channelId }: PendingApplication): void {
  setState(({ pendingApplications }) => ({
    pendingApplications: pendingApplications.filter((one) => one.channelId !== channelId),
  }));
}

/** Null: the envelope isn't for this application. */
async function capabilityOf(channelId: string, envelope: string): Promise<Uint8Array | null> {
  const secretKey = tryFromB64((await getJoinRequest(channelId))?.eskB64, 32);
  const sealed = parseRecord(envelope);
  const capability = secretKey && sealed && openApprovalCapability(sealed, secretKey, channelId);
  // Overwritten as soon as it has been used, also when the envelope gave no capability.
  secretKey?.fill(0);
  return capability;
}

/** Whatever fails is tried again the next time. */
async function check(
  store: ChannelsStore,
  application: PendingApplication,
  identity: Identity,
): Promise<void> {
  const { channelId, epkB64 } = application;
  const step = guardSteps();
  const relay = channelRelay();
  const found = await step(relay.pubchannelCheckApproval(channelId, epkB64).catch(() => null));
  if (!found?.ok) return;
  const { status, envelope } = found;
  // The stored request goes before the entry in memory: if deleting fails, the application is
  // still listed and is asked about again.
  if (status === "not_found") {
    await step(deleteJoinRequest(channelId));
    return endApplication(store, application);
  }
  if (status !== "approved" || !envelope) return;
  const capability = await step(capabilityOf(channelId, envelope));
  if (!capability) return;

  const token = deriveChannelDeliveryToken(capability, channelId);
  const answer = await step(relay.pubchannelJoin(channelId, token));
  const manifest = answer.ok ? await step(newestManifest(channelId, answer.manifest)) : null;
  const cek = manifest && openContentKey(answer.contentKeyEnvelope, capability, manifest);
  // openContentKey can give a text in place of a key, and that must not be stored as one.
  if (!cek || isText(cek)) return;
  // Stored before subscribing, so that a channel doesn't enter the list while its key is still
  // missing from the database.
  await step(saveChannelSecrets(channelId, { cek, capability }));
  await step(subscribe(store, entryOf(manifest, false)));
  await pullFirstPage(store, channelId, identity);
}

export const approvalActions: ActionsCreator<ApprovalActions> = (_, get, store) => ({
  checkApprovals: async (identity) => {
    // endApplication puts a new array in the store, so this loop goes on undisturbed over the one
    // it began with.
    for (const application of get().pendingApplications) {
      await check(store, application, identity);
    }
  },
});
