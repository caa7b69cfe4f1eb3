import {
  type BlobState,
  isElsewhere,
  keptBytesOf,
  MAX_SEALED_BYTES,
  persistEncryptedBlob,
} from "@/crypto/media";
import {
  addUnaskedBytes,
  getUnaskedBytes,
  guardProfile,
  isMediaShown,
  perProfile,
} from "@/db/local";
import { files } from "@/platform/files";
import { noteComing } from "@/utils/bringing";
import { DAY_MS } from "@/utils/durations";
import { inTurn } from "@/utils/inTurn";
import { locks } from "@/utils/locks";
import { isConnected, nextLogin } from "../relaySocket";

/**
 * Media that are fetched before anybody looks at them, so that they are there at once. Peers decide how
 * much there is, so the phone takes only so much; the rest comes when it is looked at.
 */

/** Of one message, which can name thousands: those of others wait behind them. */
const MAX_FETCHED = 100;
const MAX_BYTES_A_DAY = 200 * (1 << 20);
/** Of all chats: anybody can make new groups. */
const MAX_BYTES_OF_ALL = 500 * (1 << 20);
const MIN_FREE_BYTES = 500 * (1 << 20);

/** One after another for each chat. One that fails is fetched when it is looked at. */
export function fetchInBackground(chatId: string, blobs: readonly string[]): void {
  const checkProfile = guardProfile();
  for (const blob of blobs.slice(0, MAX_FETCHED)) {
    noteComing(
      blob,
      bring(chatId, blob, checkProfile).catch(() => {}),
    );
  }
}

async function bring(chatId: string, blob: string, checkProfile: () => void): Promise<void> {
  const fetch = () => fetchIfRoom(chatId, blob, checkProfile);
  for (;;) {
    const state = await inTurn(locks.mediaOf(chatId), fetch);
    // No screen asks another relay for it by itself once the connection is back.
    if (state !== "unavailable" || isConnected() || !isElsewhere(blob)) return;
    await nextLogin();
  }
}

/** Under way, of all chats. How big each is shows only at its end. */
const underWay = perProfile(() => new Set<Promise<unknown>>());

/** Null for one that isn't asked for. */
async function fetchIfRoom(
  chatId: string,
  blob: string,
  checkProfile: () => void,
): Promise<BlobState | null> {
  checkProfile();
  if (!(await isMediaShown(blob))) return null; // deleted while it waited for the others
  const day = Math.floor(Date.now() / DAY_MS);
  const fetch = async () => {
    if ((await keptBytesOf(blob)) > 0 || (await files.freeBytes()) < MIN_FREE_BYTES) return null;
    let fetched = 0;
    const state = await persistEncryptedBlob(blob, false, (bytes) => {
      fetched += bytes;
    });
    // A host that its sender has chosen may send much of which nothing can be kept.
    const bytes = Math.max(fetched, await keptBytesOf(blob));
    checkProfile();
    await addUnaskedBytes(chatId, day, bytes);
    return state;
  };
  const begun = await inTurn(locks.unaskedMedia(), async () => {
    if (!(await waitForRoom(chatId, day, checkProfile))) return null;
    const all = underWay();
    const fetching = fetch().finally(() => all.delete(fetching));
    all.add(fetching);
    return { fetching };
  });
  return begun ? begun.fetching : null;
}

/** False when there is none left for today. */
async function waitForRoom(
  chatId: string,
  day: number,
  checkProfile: () => void,
): Promise<boolean> {
  for (;;) {
    checkProfile();
    const others = [...underWay()]; // asked first: one that ends now counts twice, and not never
    const { ofChat, ofAll } = await getUnaskedBytes(chatId, day);
    if (ofChat + MAX_SEALED_BYTES > MAX_BYTES_A_DAY) return false;
    if (ofAll + MAX_SEALED_BYTES > MAX_BYTES_OF_ALL) return false;
    if (ofAll + (others.length + 1) * MAX_SEALED_BYTES <= MAX_BYTES_OF_ALL) return true;
    await Promise.race(others).catch(() => {});
  }
}
