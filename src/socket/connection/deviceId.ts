import { randomUuid } from "@/crypto/uuid";
import { itemOfSlot } from "@/db/local";
import { inTurn } from "@/utils/inTurn";
import { locks } from "@/utils/locks";
import { ss } from "@/utils/secureStore";

/** Tells the relay this phone's profile from the same identity on a linked device. Made once. */
export function getDeviceId(slot: string): Promise<string> {
  const item = itemOfSlot("deviceId", slot);
  return inTurn(locks.item(item), async () => {
    const stored = await ss.get(item);
    if (stored) return stored;
    const deviceId = randomUuid();
    await ss.set(item, deviceId);
    return deviceId;
  });
}
