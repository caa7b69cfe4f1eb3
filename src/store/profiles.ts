/*
 * Keeps the profile switcher's list in step with the slots that the identity store and the
 * databases know. Changes run as functions over the stored entries, and the result is then shown
 * with the active slot marked; `hydrate` repairs the list from the slots that really exist. Which
 * profile is active is decided by the identity store alone, and a subscription copies it here. In
 * duress mode the real list is never put on show, and since that mode can begin during a wait, it
 * is checked again afterwards.
 */
import { create } from "zustand";
import { copyIdentity, createIdentity, type Identity, releaseIdentity } from "@/crypto/identity";
import { vault } from "@/crypto/vault";
import {
  databaseFileOf,
  databaseFolder,
  loadIdentity,
  primarySlotOf,
  SLOTS_TO_ERASE,
  saveIdentity,
} from "@/db/local";
import { files } from "@/platform/files";
import { readStoredList } from "@/platform/secureStore/storedList";
import { isText } from "@/utils/json";
import { refuseInDuress, useIdentity } from "./identity";
import { type StoredProfile, updateProfileEntries } from "./identity/profileEntries";
import { readProfile, saveFreshProfile, saveLook } from "./identity/profileItems";
import { addSlot } from "./identity/slots";
import { isDuress, rememberShownData } from "./shownData";

export interface ProfileEntry extends StoredProfile {
  /**
   * Worked out from the active slot whenever the list is shown.
   */
  isActive: boolean;
}

interface ProfilesState {
  /** In the order in which they are shown. */
  profiles: ProfileEntry[];
  activeSlotId: string;
  hydrate(): Promise<void>;
  createProfile(
    displayName: string,
    avatarColor: string,
    identity?: Identity | null,
  ): Promise<ProfileEntry>;
  switchProfile(slot: string): Promise<void>;
  removeProfile(slot: string): Promise<void>;
  /** After slots have been deleted and the rest has a new order. */
  applyDeletion(deleted: readonly string[], order: readonly string[]): Promise<void>;
  updateProfileMeta(slot: string, displayName: string, avatarColor: string): Promise<void>;
}

export const DISPLAY_NAME_MAX_LEN = 20;
/**
 * The first colour also stands in for a profile that has none.
 */
export const AVATAR_PALETTE = [
  "#05b875",
  "#8b5cf6",
  "#3b82f6",
  "#ec4899",
  "#f97316",
  "#eab308",
  "#6366f1",
  "#14b8a6",
] as const;

const attachActive = (profiles: readonly StoredProfile[], activeSlot: string): ProfileEntry[] =>
  profiles.map((profile) => ({ ...profile, isActive: profile.slotId === activeSlot }));

const shortName = (orvelId: string): string => orvelId.slice(0, 8).toLowerCase();

/** Null when that can't be told. */
export async function slotDbExists(slot: string): Promise<boolean | null> {
  if (!files.documentDirectory) return null;
  try {
    return (await files.info(databaseFolder() + databaseFileOf(slot))).exists;
  } catch {
    // Not the same as false: `reconcileProfiles` drops an entry on a definite false alone, so a
    // failed look at the disk doesn't make a profile vanish.
    return null;
  }
}

/** From the identity store; null while it doesn't hold the slot's identity. */
function describeActive(slot: string): StoredProfile | null {
  const { identity, displayName, avatarColor } = useIdentity.getState();
  // Goes by the slot of the key, because during a switch the identity held here may still be
  // another slot's. No identity at all ends here too.
  if (identity?.secretKey.slot !== slot) return null;
  const { orvelId, createdAt } = identity;
  return {
    slotId: slot,
    orvelId,
    displayName: displayName || shortName(orvelId),
    avatarColor: avatarColor || AVATAR_PALETTE[0],
    createdAt,
  };
}

async function describeStored(slot: string): Promise<StoredProfile | null> {
  // An identity that can't be read leaves its slot out for now; the next `hydrate` tries again.
  const identity = await loadIdentity(slot).catch(() => null);
  if (!identity) return null;
  const { orvelId, createdAt } = identity;
  const { displayName, avatarColor } = await readProfile(slot, orvelId);
  return { slotId: slot, orvelId, displayName, avatarColor, createdAt };
}

/** Brings the list in line with the phone's slots: none twice, none without data, none missing. */
async function reconcileProfiles(
  stored: readonly StoredProfile[],
  activeSlot: string,
): Promise<readonly StoredProfile[]> {
  const { slotsList } = useIdentity.getState();
  const erased = await readStoredList(SLOTS_TO_ERASE, isText); // some may still have their files
  // Slots due to be erased count as seen, so they are neither kept nor added. One that is listed
  // is exempt: with "a" and "b" to erase and "self" and "b" listed, only "a" is barred.
  const seen = new Set<string>(erased.filter((slot) => !slotsList.includes(slot)));
  const profiles: StoredProfile[] = [];
  for (const entry of stored) {
    const { slotId } = entry;
    if (seen.has(slotId)) continue;
    seen.add(slotId);
    // The active entry takes its name and colour from the identity store, which may be newer. The
    // others stay as stored.
    if (slotId === activeSlot) profiles.push(describeActive(slotId) ?? entry);
    else if ((await slotDbExists(slotId)) !== false) profiles.push(entry);
  }
  // The active slot is normally in the list as well. The set keeps it from being added twice,
  // since `seen` no longer grows in this loop.
  for (const slot of new Set([...slotsList, activeSlot])) {
    if (seen.has(slot)) continue;
    const entry = slot === activeSlot ? describeActive(slot) : await describeStored(slot);
    if (!entry) continue;
    if (slot === primarySlotOf(slotsList)) profiles.unshift(entry);
    else profiles.push(entry);
  }
  // Returns the very same array when nothing differs, so a caller can tell by reference that there
  // is nothing new.
  return JSON.stringify(profiles) === JSON.stringify(stored) ? stored : profiles;
}

/** The switch that was asked for last, while it lasts. */
let switching: { slot: string; done: Promise<void> } | null = null;

/** The profile switcher's list. The identity store knows which profile is the active one. */
export const useProfiles = create<ProfilesState>()((set, get) => {
  async function persistProfiles(
    change: (
      profiles: readonly StoredProfile[],
    ) => readonly StoredProfile[] | Promise<readonly StoredProfile[]>,
  ): Promise<void> {
    const profiles = await updateProfileEntries(change);
    // Read after the write, as a switch may have ended meanwhile.
    const { activeSlotId } = useIdentity.getState();
    if (!isDuress()) set({ profiles: attachActive(profiles, activeSlotId), activeSlotId });
  }

  /**
   * After a profile has come or gone. That is done, and no failure, also while the list can't be
   * written: the next `hydrate` puts it right.
   */
  async function follow(
    change: (profiles: readonly StoredProfile[]) => readonly StoredProfile[],
  ): Promise<void> {
    // `change` may run twice, first on the stored entries and then on the shown ones, so it must
    // depend on its argument and leave that unaltered.
    await persistProfiles(change).catch(() => {
      if (isDuress()) return;
      set(({ profiles, activeSlotId }) => ({
        profiles: attachActive(change(profiles), activeSlotId),
      }));
    });
  }

  return {
    profiles: [],
    activeSlotId: useIdentity.getState().activeSlotId,

    hydrate: async () => {
      if (isDuress()) {
        const decoy = describeActive("self");
        set({ profiles: attachActive(decoy ? [decoy] : [], "self"), activeSlotId: "self" });
        return;
      }
      // Taken before the first wait; after a failed write it tells whether the data on show are
      // still the ones this call began with.
      const isStillShown = rememberShownData();
      const { activeSlotId } = useIdentity.getState();
      const reconcile = (known: readonly StoredProfile[]) => reconcileProfiles(known, activeSlotId);
      try {
        await persistProfiles(reconcile);
      } catch {
        // The list couldn't be read or written, so the shown one is repaired in memory instead, or
        // left as it is if that fails too.
        const known = await reconcile(get().profiles).catch(() => get().profiles);
        if (isStillShown()) set({ profiles: attachActive(known, activeSlotId), activeSlotId });
      }
    },

    /** May be called again with the same identity after a failure. */
    createProfile: async (displayName, avatarColor, given) => {
      refuseInDuress();
      const { activeSlotId } = useIdentity.getState();
      await vault.unlock(activeSlotId);
      // Made under the active slot, because the new slot's name is known only inside `addSlot`.
      // The copy made there belongs to the new slot.
      const identity = given ?? createIdentity(activeSlotId);
      const { orvelId, createdAt } = identity;
      const name = displayName || shortName(orvelId);
      const { slot, slots } = await addSlot(
        () => orvelId,
        async (newSlot) => {
          await vault.unlock(newSlot);
          const copy = copyIdentity(identity, newSlot);
          await saveIdentity(copy, newSlot);
          await saveFreshProfile(newSlot, name, avatarColor);
          releaseIdentity(copy);
        },
      );
      if (!isDuress()) useIdentity.setState({ slotsList: slots });
      // Reached only on success. When `addSlot` throws, the identity stays usable, and the caller
      // can try again with it.
      releaseIdentity(identity);

      const entry = { slotId: slot, orvelId, displayName: name, avatarColor, createdAt };
      // A repeated call gets the same slot again, so its old entry is taken out first.
      await follow((profiles) => [...profiles.filter(({ slotId }) => slotId !== slot), entry]);
      return { ...entry, isActive: false };
    },

    switchProfile: async (slot) => {
      const { activeSlotId, switchSlot } = useIdentity.getState();
      // Compares with where a running switch is going. With "a" active and a switch to "b" under
      // way, asking for "b" joins that switch, while asking for "a" starts another one back.
      if (slot === (switching?.slot ?? activeSlotId)) return switching?.done;
      const own = { slot, done: switchSlot(slot) };
      switching = own;
      const end = () => {
        // An earlier switch that ends late must not clear the record of a newer one.
        if (switching === own) switching = null;
      };
      // Handles both outcomes, so this side chain is never rejected; the caller learns of a
      // failure from `done` itself.
      own.done.then(end, end);
      return own.done;
    },

    removeProfile: async (slot) => {
      refuseInDuress();
      if (get().profiles.length <= 1) throw new Error("Cannot remove the last profile.");
      const { slotsList, deleteSlot } = useIdentity.getState();
      if (slot === primarySlotOf(slotsList)) throw new Error("Cannot remove the primary profile.");
      try {
        await deleteSlot(slot);
      } finally {
        // `deleteSlot` can throw after the slot has left the list. The entry goes in that case
        // too, and the error still reaches the caller; if the slot is still listed, its entry
        // stays.
        const { slotsList: left } = useIdentity.getState(); // without it also when data are left
        if (!left.includes(slot)) {
          await follow((profiles) => profiles.filter(({ slotId }) => slotId !== slot));
        }
      }
    },

    applyDeletion: async (deleted, order) => {
      refuseInDuress();
      const placeOf = ({ slotId }: StoredProfile) =>
        order.includes(slotId) ? order.indexOf(slotId) : order.length;
      // Slots that the order doesn't name share the last place and, as sorting is stable, keep
      // their order among themselves. `filter` has made a new array, so sorting in place doesn't
      // touch the given one.
      await follow((profiles) =>
        profiles
          .filter(({ slotId }) => !deleted.includes(slotId))
          .sort((a, b) => placeOf(a) - placeOf(b)),
      );
    },

    updateProfileMeta: async (slot, displayName, avatarColor) => {
      refuseInDuress();
      const { activeSlotId, avatarImage, updateProfile } = useIdentity.getState();
      // The active profile's look is also held by the identity store, so it has to change there;
      // the image is passed on unchanged.
      if (slot === activeSlotId) await updateProfile(displayName, avatarColor, avatarImage);
      else await saveLook(slot, displayName, avatarColor);
      // Unlike `follow`, this lets a failed write of the list reach the caller.
      await persistProfiles((profiles) =>
        profiles.map((one) => (one.slotId === slot ? { ...one, displayName, avatarColor } : one)),
      );
    },
  };
});

// Moves the mark as soon as the active slot changes, without reading the list again. Other changes
// of the identity store are ignored.
useIdentity.subscribe(({ activeSlotId }, before) => {
  if (activeSlotId === before.activeSlotId) return;
  useProfiles.setState(({ profiles }) => ({
    activeSlotId,
    profiles: attachActive(profiles, activeSlotId),
  }));
});
