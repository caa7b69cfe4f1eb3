import { type Identity, identityFromStored } from "@/crypto/identity";
import { vault } from "@/crypto/vault";
import { getOrCreateDecoyBlob } from "@/db/decoyData";
import {
  finishInterruptedWipe,
  getActiveDbSlot,
  loadIdentity,
  saveResealed,
  tryForProfile,
} from "@/db/local";
import { moveToProfile } from "@/db/profileWork";
import { hydrateHomeRelay, resetHomeRelay } from "@/net/homeRelay";
import { messageOf } from "@/utils/messageOf";
import { storeRestoredItems } from "../backup/restoredItems";
import { readProfile } from "./profileItems";
import { emptyProfileStores } from "./profileStores";
import { readCooldown } from "./registration";
import { readActiveSlot, readSlots } from "./slots";
import { type IdentityData, NO_IDENTITY, NOT_PUBLISHED, PUBLISHED } from "./state";

/** The invented profile of duress mode. Neither the database nor the relay is touched. */
export async function loadDecoy(): Promise<Partial<IdentityData>> {
  const { identity: decoy } = await getOrCreateDecoyBlob();
  await vault.unlock("self");
  const identity = identityFromStored({
    orvelId: decoy.orvelId,
    publicKeyB64: decoy.publicKeyB64,
    secretKeyStored: decoy.secretKeyB64,
    signingPublicKeyB64: decoy.signingPublicKeyB64,
    signingSecretKeyStored: decoy.signingSecretKeyB64,
    createdAt: decoy.createdAt,
  });
  return {
    ...NO_IDENTITY,
    ...PUBLISHED,
    identity,
    displayName: decoy.displayName,
    avatarColor: decoy.avatarColor,
    status: "ready",
  };
}

async function openActiveIdentity(slot: string): Promise<Identity | null> {
  const stored = await loadIdentity();
  if (!stored) return null;
  await vault.unlock(slot);
  const identity = identityFromStored(stored, slot);
  const isSealedAnew =
    identity.secretKeyStored !== stored.secretKeyStored ||
    identity.signingSecretKeyStored !== stored.signingSecretKeyStored;
  if (isSealedAnew) await tryForProfile(saveResealed(identity, slot)); // or the next start does
  return identity;
}

async function loadProfile(slot: string): Promise<Partial<IdentityData>> {
  await moveToProfile(slot);
  await storeRestoredItems(slot); // the home relay may be among them
  const [identity] = await Promise.all([openActiveIdentity(slot), hydrateHomeRelay()]);
  if (!identity) return { identity, status: "idle" };

  const [{ isPublished, ...profile }, cooldownUntilMs] = await Promise.all([
    readProfile(slot, identity.orvelId),
    readCooldown(),
  ]);
  return {
    identity,
    ...profile,
    ...(isPublished ? PUBLISHED : NOT_PUBLISHED),
    publishRetryAfterMs: cooldownUntilMs && cooldownUntilMs - Date.now(),
    publishCooldownUntilMs: cooldownUntilMs,
    status: "ready",
  };
}

/** Never fails. Without an identity, `error` says whether there may be one. */
export async function loadActiveProfile(): Promise<Partial<IdentityData>> {
  let slots: Partial<IdentityData> = {};
  try {
    if (!(await finishInterruptedWipe())) return NO_IDENTITY; // what is left is nobody's any more
    const [activeSlotId, slotsList] = await Promise.all([readActiveSlot(), readSlots()]);
    slots = { activeSlotId, slotsList };
    return { ...slots, ...(await loadProfile(activeSlotId)) };
  } catch (error) {
    return { ...slots, activeSlotId: getActiveDbSlot(), ...failedLoad(error) };
  }
}

/** Makes that profile the active one. Fails when it doesn't open: then another one has to be entered. */
export async function enterProfile(slot: string): Promise<Partial<IdentityData>> {
  await moveToProfile(slot);
  resetHomeRelay();
  emptyProfileStores();
  const loaded = await loadProfile(slot);
  if (!loaded.identity) throw new Error("this profile has no identity any more");
  return { ...loaded, activeSlotId: slot };
}

/** The identity of before may belong to another profile. */
export const failedLoad = (error: unknown): Partial<IdentityData> => ({
  ...NOT_PUBLISHED,
  identity: null,
  status: "idle",
  error: messageOf(error),
});
