import { keptBytesOf, MAX_SEALED_BYTES, persistEncryptedBlob } from "@/crypto/media";
import { addUnaskedBytes, getUnaskedBytes, guardProfile, isMediaShown } from "@/db/local";
import { files } from "@/platform/files";
import { DAY_MS } from "@/utils/durations";
import { inTurn } from "@/utils/inTurn";
import { locks } from "@/utils/locks";

/**
 * Media that are fetched before anybody looks at them, so that they are there at once. Peers decide how
 * much there is, so the phone takes only so much; the rest comes when it is looked at.
 */

/** Of one message, which can name thousands: those of others wait behind them. */
const MAX_FETCHED = 100;
const MAX_BYTES_A_DAY = 200 * (1 << 20);
const MIN_FREE_BYTES = 500 * (1 << 20);

/** One after another for each chat. One that fails is fetched when it is looked at. */
export function fetchInBackground(chatId: string, blobs: readonly string[]): void {
  const checkProfile = guardProfile();
  for (const blob of blobs.slice(0, MAX_FETCHED)) {
    const fetch = () => fetchIfRoom(chatId, blob, checkProfile);
    void inTurn(locks.mediaOf(chatId), fetch).catch(() => {});
  }
}

async function fetchIfRoom(chatId: string, blob: string, checkProfile: () => void): Promise<void> {
  checkProfile();
  if (!(await isMediaShown(blob))) return; // deleted while it waited for the others
  const day = Math.floor(Date.now() / DAY_MS);
  const taken = await getUnaskedBytes(chatId, day);
  if (taken + MAX_SEALED_BYTES > MAX_BYTES_A_DAY) return;
  if ((await keptBytesOf(blob)) > 0 || (await files.freeBytes()) < MIN_FREE_BYTES) return;
  await persistEncryptedBlob(blob);
  const bytes = await keptBytesOf(blob);
  checkProfile();
  await addUnaskedBytes(chatId, day, bytes);
}
