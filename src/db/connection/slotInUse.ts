import { ss } from "@/utils/secureStore";
import { ACTIVE_SLOT_ITEM, databaseFileOf, getActiveDbSlot, isActiveSlotTold } from "@/utils/slots";
import { isEncrypted } from "./databaseFile";

/** A start opens the first profile's database before it is told which one is in use. */
export async function slotInUse(): Promise<string> {
  if (!isActiveSlotTold()) {
    const slot = await ss.get(ACTIVE_SLOT_ITEM);
    const isThere = slot && (await isEncrypted(databaseFileOf(slot)));
    if (isThere && !isActiveSlotTold()) return slot;
  }
  return getActiveDbSlot();
}
