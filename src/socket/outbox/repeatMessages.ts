import type { Identity } from "@/crypto/identity";
import { enqueueOutboxJob, loadSentMessages } from "@/db/local";
import type { Contact } from "@/types/contact";
import { DAY_MS } from "@/utils/durations";
import { CLOCK_MARGIN_MS } from "../sessions/rules";
import { armOutboxScheduler } from "./flush";
import { directJob } from "./jobs";
import { payloadOfSent, repeatInGroups } from "./retryMessage";

const MAX_AGE_MS = 7 * DAY_MS;

/**
 * Sends once more what was written in a session that the peer may have lost. The ids are the same,
 * so nothing shows twice. Once it ends, nothing can keep that back.
 */
export async function repeatMessages(
  contact: Contact,
  identity: Identity,
  since: number,
): Promise<void> {
  const from = Math.max(since - CLOCK_MARGIN_MS, Date.now() - MAX_AGE_MS);
  for (const message of await loadSentMessages(contact.orvelId, from)) {
    const payload = payloadOfSent(message);
    if (!payload) continue;
    const job = directJob(message.id, contact, payload);
    await enqueueOutboxJob({ ...job, jobId: message.id }); // one job, however often this is called
  }
  await repeatInGroups(identity, contact.orvelId, from);
  void armOutboxScheduler(identity);
}
