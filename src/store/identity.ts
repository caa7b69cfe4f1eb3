import { create } from "zustand";
import { createIdentity, type Identity, releaseIdentity } from "@/crypto/identity";
import { purgeCachedDecryptedMedia } from "@/crypto/media";
import { vault } from "@/crypto/vault";
import {
  finishInterruptedWipe,
  getActiveDbSlot,
  getDbFatalError,
  listOlderItems,
  loadIdentity,
  ProfileChangedError,
  primarySlotOf,
  restartDb,
  saveIdentity,
  wipeDatabase,
  withDb,
} from "@/db/local";
import { resetHomeRelay } from "@/net/homeRelay";
import { toDataUri } from "@/platform/files/avatarData";
import { notifications } from "@/platform/notifications";
import { withTimeLimit } from "@/platform/time/timeLimit";
import { inTurn } from "@/utils/inTurn";
import { locks } from "@/utils/locks";
import { messageOf } from "@/utils/messageOf";
import { greetAfterRestore, storeRestoredItems } from "./backup/restoredItems";
import {
  announceProfile,
  goOffline,
  goOnlineIfPossible,
  withdrawPush,
} from "./identity/engineHooks";
import { enterProfile, failedLoad, loadActiveProfile, loadDecoy } from "./identity/loading";
import {
  defaultName,
  forgetPhotosBefore,
  keepPhoto,
  saveFreshProfile,
  saveLook,
  savePhoto,
  saveStatus,
} from "./identity/profileItems";
import { emptyProfileStores, loadProfileStores } from "./identity/profileStores";
import { createRegistration } from "./identity/registration";
import { eraseUnlistedSlots, unlistSlots } from "./identity/removal";
import { addSlot, freeSlotName, saveActiveSlot } from "./identity/slots";
import {
  DEFAULT_AVATAR_COLOR,
  type IdentityData,
  type IdentityState,
  NO_IDENTITY,
  NOT_PUBLISHED,
} from "./identity/state";
import { usePreferences } from "./preferences";
import { isDuress, storeThenShow } from "./shownData";

export type { IdentityStatus, PublishStatus } from "./identity/state";

/** The real profiles are out of reach behind the duress PIN. */
export function refuseInDuress(): void {
  if (isDuress()) throw new Error("Cannot change profiles in this mode.");
}

const NOTIFICATIONS_LIMIT_MS = 3_000;
const PURGE_LIMIT_MS = 3_000;

/** Only the load that began last may show its result. */
let loads = 0;

/** The active profile's identity, how others see it, and the phone's profile slots. */
export const useIdentity = create<IdentityState>()((set, get) => ({
  ...NO_IDENTITY,
  hydrated: false,

  hydrate: async () => {
    const load = ++loads;
    set({ status: "loading", error: null });
    const loaded = await (isDuress() ? loadDecoy().catch(failedLoad) : loadActiveProfile());
    if (load !== loads) return;
    set({ ...loaded, hydrated: true });
    begin();
    const { identity } = get();
    if (identity && !isDuress()) void greetAfterRestore(identity).catch(() => {});
  },

  generate: async () => {
    refuseInDuress();
    // A reset that runs would take the new identity with it, and so would the deletion of a profile.
    await inTurn(locks.identityReset, async () => {});
    await inTurn(locks.newProfile, async () => {});
    set({ status: "generating", error: null });
    try {
      if (!(await finishInterruptedWipe())) throw new Error("The old data can't be deleted yet.");
      const slot = getActiveDbSlot();
      const identity = await inTurn(locks.newProfile, () => makeIdentity(slot));
      if (!identity) return await openStored();
      set({
        identity,
        displayName: defaultName(identity.orvelId),
        avatarColor: DEFAULT_AVATAR_COLOR,
        avatarImage: null,
        profileStatus: "",
        ...NOT_PUBLISHED,
        activeSlotId: slot,
        status: "ready",
      });
      void runPublish(identity, slot, "state"); // the chats tell when it fails
      return identity;
    } catch (error) {
      set({ status: "idle", error: messageOf(error) });
      throw error;
    }
  },

  updateProfile: async (displayName, avatarColor, photo = null) => {
    const slot = get().activeSlotId;
    let avatarImage = isDuress() ? await toDataUri(photo) : photo; // the decoy keeps no files
    await storeThenShow(
      async () => {
        avatarImage = photo && (await keepPhoto(slot, photo));
        await saveLook(slot, displayName, avatarColor);
        await savePhoto(slot, avatarImage);
        void forgetPhotosBefore(slot, avatarImage).catch(() => {});
      },
      () => set({ displayName, avatarColor, avatarImage }),
    );
    void tellContacts();
  },

  updateStatus: async (profileStatus) => {
    const slot = get().activeSlotId;
    await storeThenShow(
      () => saveStatus(slot, profileStatus),
      () => set({ profileStatus }),
    );
    await tellContacts();
  },

  retryPublish: (force, options) => registration.retryPublish(force, options),

  /** The new slot's identity is registered once it becomes the active one. */
  createSlot: async () => {
    refuseInDuress();
    set({ status: "generating", error: null });
    try {
      const { slot, slots } = await addSlot(freeSlotName, async (newSlot) => {
        await vault.unlock(newSlot);
        const identity = createIdentity(newSlot);
        await saveIdentity(identity, newSlot);
        await saveFreshProfile(newSlot, defaultName(identity.orvelId));
        releaseIdentity(identity);
      });
      if (!isDuress()) set({ slotsList: slots, status: "ready" });
      return slot;
    } catch (error) {
      set({ status: "ready", error: messageOf(error) });
      throw error;
    }
  },

  switchSlot: (slot) =>
    inTurn(locks.profileSwitch, async () => {
      refuseInDuress();
      const { activeSlotId: left } = get();
      const load = ++loads;
      const checkLoad = () => {
        if (load !== loads) throw new ProfileChangedError(); // wiped, or hidden by the decoy
      };
      set({ status: "loading", error: null });
      await withdrawPush().catch(() => {});
      quietly(goOffline);

      let failure: unknown = null;
      let loaded: Partial<IdentityData>;
      try {
        checkLoad();
        loaded = await enterProfile(slot);
        checkLoad();
        await saveActiveSlot(slot); // a kill before it leaves the other profile in use
      } catch (error) {
        checkLoad();
        failure = error;
        await saveActiveSlot(left).catch(() => {}); // a write that was given up can still land
        loaded = await enterProfile(left).catch(failedLoad);
      }
      if (!failure) await dismissNotifications();
      checkLoad();
      set(loaded);
      begin();
      await loadProfileStores(); // what arrives is judged by the contacts, their mutes and timers
      const { identity, status } = get();
      if (identity && status === "ready") goOnlineIfPossible(identity);
      if (failure) throw failure;
    }),

  deleteSlot: async (slot) => {
    refuseInDuress();
    try {
      const primary = primarySlotOf(get().slotsList);
      if (slot === primary) throw new Error("Cannot delete primary slot");
      if (slot === get().activeSlotId) await get().switchSlot(primary);
      const slotsList = await unlistSlots([slot]);
      if (!isDuress()) set({ slotsList });
      await eraseUnlisted();
    } catch (error) {
      set({ error: messageOf(error) });
      throw error;
    }
  },

  reset: () =>
    inTurn(locks.identityReset, async () => {
      const isGone = await wipeDatabase();
      const purge = () => purgeCachedDecryptedMedia();
      await withTimeLimit(PURGE_LIMIT_MS, "", purge).catch(() => {});
      restartDb("self");
      resetHomeRelay();
      emptyProfileStores();
      set(NO_IDENTITY);
      return isGone;
    }),
}));

/** Null when the slot has one already: of two that are made at once, each would keep half. */
async function makeIdentity(slot: string): Promise<Identity | null> {
  if (getDbFatalError()) restartDb(); // the storage may open by now
  await withDb(() => {}); // while the storage is locked, no key may be made
  await storeRestoredItems(slot);
  if (await loadIdentity(slot)) return null;
  await vault.unlock(slot);
  const identity = createIdentity(slot);
  await saveIdentity(identity, slot);
  await saveFreshProfile(slot, defaultName(identity.orvelId));
  return identity;
}

/**
 * The identity that the slot has by now: it was restored, or couldn't be read before. Whatever is on
 * screen stays. `isOther`: the one that was shown is gone, also when this one doesn't open yet.
 */
export async function openStored(isOther = false): Promise<Identity> {
  const load = ++loads;
  const loaded = await loadActiveProfile();
  if (load !== loads) throw new ProfileChangedError();
  if (!loaded.identity) {
    if (isOther) useIdentity.setState(loaded);
    throw new Error(loaded.error ?? "the stored identity can't be opened");
  }
  useIdentity.setState({ ...loaded, hydrated: true });
  begin();
  return loaded.identity;
}

/** What follows whenever an identity has been loaded. */
function begin(): void {
  registration.retryAfterCooldown();
  const { identity, activeSlotId, slotsList, publishStatus } = useIdentity.getState();
  if (!identity || isDuress()) return;
  void runPublish(identity, activeSlotId, publishStatus === "published" ? "mismatch" : "alert");
  void listOlderItems(slotsList); // so that a wipe finds them, whatever becomes of the databases
  void eraseUnlistedSlots().catch(() => {}); // of a deletion that was cut off
}

/** They don't say whose they are: an answer would go out under another name. */
const dismissNotifications = (): Promise<void> =>
  withTimeLimit(NOTIFICATIONS_LIMIT_MS, "", () => notifications.dismissAll()).catch(() => {});

/** The profiles are no longer listed, and the next start tries again. */
export async function eraseUnlisted(): Promise<void> {
  if (!(await eraseUnlistedSlots())) throw new Error("Some data can't be deleted yet.");
}

function quietly(work: () => unknown): void {
  try {
    work();
  } catch {}
}

async function tellContacts(): Promise<void> {
  const { identity } = useIdentity.getState();
  if (identity && !isDuress()) await announceProfile(identity).catch(() => {});
}

/** For a wipe: nothing begins new work for the identity any more. */
export function dropIdentity(): void {
  loads++;
  quietly(goOffline);
  useIdentity.setState({ identity: null, status: "loading" });
}

/** The decoy must not show anything of the real identity, nor may the engine connect with the decoy's. */
usePreferences.subscribe(({ duressActive }, before) => {
  if (duressActive === before.duressActive) return;
  loads++;
  emptyProfileStores();
  useIdentity.setState({ ...NO_IDENTITY, status: "loading" }); // until the next `hydrate`
});

const registration = createRegistration(useIdentity);
const { runPublish } = registration;
export const { markRegisteredBySocketAuth, registrationsEnd } = registration;
