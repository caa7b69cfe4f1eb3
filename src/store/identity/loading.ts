import { type Identity, identityFromStored } from "@/crypto/identity";
import { vault } from "@/crypto/vault";
import { getOrCreateDecoyBlob } from "@/db/decoyData";
import { loadIdentity, saveIdentity } from "@/db/local";
import { hydrateHomeRelay } from "@/net/homeRelay";
import { moveToProfile } from "@/runtime/profileWork";
import { readProfile } from "./profileItems";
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
  if (isSealedAnew) await saveIdentity(identity, slot);
  return identity;
}

export async function loadActiveProfile(): Promise<Partial<IdentityData>> {
  const [activeSlotId, slotsList] = await Promise.all([readActiveSlot(), readSlots()]);
  await moveToProfile(activeSlotId);
  const [identity] = await Promise.all([openActiveIdentity(activeSlotId), hydrateHomeRelay()]);
  if (!identity) return { identity, activeSlotId, slotsList, status: "idle" };

  const [{ isPublished, ...profile }, cooldownUntilMs] = await Promise.all([
    readProfile(activeSlotId, identity.orvelId),
    readCooldown(),
  ]);
  return {
    identity,
    activeSlotId,
    slotsList,
    ...profile,
    ...(isPublished ? PUBLISHED : NOT_PUBLISHED),
    publishRetryAfterMs: cooldownUntilMs && cooldownUntilMs - Date.now(),
    publishCooldownUntilMs: cooldownUntilMs,
    status: "ready",
  };
}
