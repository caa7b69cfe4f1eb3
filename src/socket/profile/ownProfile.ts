import { SEALED_TRANSPORT_VERSION } from "@/config";
import { getOwnDeliveryToken } from "@/crypto/deliveryToken";
import { sha256 } from "@/crypto/primitives";
import { countRepeats, isFromBeforeMember, isOftenRepeated, perProfile } from "@/db/local";
import { getHomeRelay } from "@/net/homeRelay";
import { getOwnMailboxList, getOwnMailboxRootB64 } from "@/net/mailboxId";
import { relayNow } from "@/net/relayClock";
import { toDataUri } from "@/platform/files/avatarData";
import { findContact, isAccepted } from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import { type Preferences, usePreferences } from "@/store/preferences";
import type { Contact } from "@/types/contact";
import { OWN_CAPS } from "@/utils/caps";
import { toB64Url, utf8 } from "@/utils/encoding";
import { isText, parseRecord } from "@/utils/json";
import {
  type AvatarFields,
  isProfileUpdate,
  parseRepeatRequest,
  type RepeatRequest,
} from "../sending/payload";

/** What peers are told of us: all of them the same, but for the photo, which not everyone gets. */

type PhotoVisibility = Preferences["photoVis"];
type MaybeContact = Pick<Contact, "pending" | "blocked"> | null | undefined;

const mayShareAvatar = (photoVis: PhotoVisibility, contact: MaybeContact): boolean =>
  photoVis === "all" || (photoVis === "contacts" && Boolean(contact && isAccepted(contact)));

/**
 * Who has the root that is told can empty its mailboxes, and who has the list sees when we get mail.
 * Strangers who have written get an answer all the same, by way of our relay.
 */
export const mayKnowMailboxes = (contact: MaybeContact): boolean =>
  Boolean(contact && isAccepted(contact));

export function avatarFieldsFor(
  photoVis: PhotoVisibility,
  contact: MaybeContact,
  avatar: string | null,
  isSent = false,
): AvatarFields {
  if (isSent) return { senderImage: null };
  if (avatar && mayShareAvatar(photoVis, contact)) return { senderImage: avatar };
  return { senderImage: null, senderImageCleared: true };
}

/** Who has got the own photo since the engine connected, which forgets it when it disconnects. */
export const avatarSentTo = perProfile(() => new Set<string>());

/** The own photo as the peer may see it now. */
export async function ownAvatarFor(contact: MaybeContact): Promise<AvatarFields> {
  const avatar = await toDataUri(useIdentity.getState().avatarImage);
  return avatarFieldsFor(usePreferences.getState().photoVis, contact, avatar);
}

/** Nobody is told how to reach us with sealed envelopes while those aren't in use. */
async function sealedField<Name extends string>(
  name: Name,
  read: () => Promise<string>,
): Promise<Partial<Record<Name, string>>> {
  if (SEALED_TRANSPORT_VERSION !== "v2") return {};
  try {
    return { [name]: await read() } as Record<Name, string>;
  } catch {
    return {};
  }
}

const ownDeliveryTokenField = () => sealedField("deliveryToken", getOwnDeliveryToken);
const ownMailboxRootField = () => sealedField("mailboxRoot", getOwnMailboxRootB64);
const ownMailboxesField = () => sealedField("mailboxes", () => getOwnMailboxList(relayNow()));
const ownMailboxRelayField = () => ({ mailboxRelay: getHomeRelay()?.onion ?? null });
const ownCapsField = () => ({ caps: OWN_CAPS });

export async function readOwnProfile() {
  const { displayName, avatarColor, profileStatus, avatarImage } = useIdentity.getState();
  const { photoVis } = usePreferences.getState();
  const [avatar, token, root, mailboxes] = await Promise.all([
    toDataUri(avatarImage),
    ownDeliveryTokenField(),
    ownMailboxRootField(),
    ownMailboxesField(),
  ]);
  return {
    look: { senderName: displayName, senderColor: avatarColor },
    senderStatus: profileStatus,
    avatar,
    photoVis,
    reach: { ...token, ...root, ...mailboxes, ...ownMailboxRelayField(), ...ownCapsField() },
  };
}
export type OwnProfile = Awaited<ReturnType<typeof readOwnProfile>>;

export const profilePayload = (
  { look, senderStatus, avatar, photoVis, reach }: OwnProfile,
  contact: MaybeContact,
  request: RepeatRequest = {},
  avatarFields = avatarFieldsFor(photoVis, contact, avatar),
): string =>
  JSON.stringify({
    type: "profile_update",
    ...(contact?.blocked ? { senderName: "" } : look),
    ...avatarFields,
    senderStatus: contact?.blocked ? undefined : senderStatus,
    ...reach,
    ...(!mayKnowMailboxes(contact) && { mailboxRoot: undefined, mailboxes: undefined }),
    ...request,
  });

const unwritten = { type: "profile_update", senderName: "" };

/** A profile update that is written when it is sent. */
export const PROFILE_FOR_LATER = JSON.stringify(unwritten);

/** Such a one for a peer that hasn't asked who we are. */
export const UNASKED_PROFILE = JSON.stringify({ ...unwritten, isUnasked: true });

export const isUnaskedProfile = (payload: string): boolean =>
  payload.startsWith(UNASKED_PROFILE.slice(0, -1));

/** Such a one with a request. */
export const profileAskingFor = (request: RepeatRequest, isUnasked?: true): string =>
  JSON.stringify({ ...unwritten, isUnasked, ...request });

const photoItem = (photo: string): string => `photo ${toB64Url(sha256(utf8(photo)))}`;

/** A peer gets our profile with each session that it opens, and it may open them without end. */
async function avatarForAnswer(
  { photoVis, avatar }: OwnProfile,
  contact: MaybeContact,
  recipientOrvelId: string,
): Promise<AvatarFields> {
  const fields = avatarFieldsFor(photoVis, contact, avatar);
  const photo = fields.senderImage;
  const isKnown = photo !== null && (await isOftenRepeated(recipientOrvelId, photoItem(photo)));
  return isKnown ? { senderImage: null } : fields;
}

/** Once a relay has that payload. */
export async function noteProfileSent(payload: string, recipientOrvelId: string): Promise<void> {
  const photo = isProfileUpdate(payload) && parseRecord(payload)?.senderImage;
  if (isText(photo)) await countRepeats(recipientOrvelId, [photoItem(photo)]);
}

/**
 * A payload that has waited, as it would be written now: since then we may have another name or
 * relay, and the photo may be for others. Who was blocked or removed meanwhile hears nothing new of us.
 */
export async function withCurrentProfile(
  payload: string,
  recipientOrvelId: string,
): Promise<string> {
  const fields = parseRecord(payload);
  if (!isText(fields?.senderName)) return payload;
  const contact = await findContact(recipientOrvelId);
  if (fields.type === "profile_update") {
    const profile = await readOwnProfile();
    const avatar = await avatarForAnswer(profile, contact, recipientOrvelId);
    return profilePayload(profile, contact, parseRepeatRequest(fields), avatar);
  }
  const { displayName, avatarColor, profileStatus } = useIdentity.getState();
  const isForGroup = fields.type === "group_msg";
  const mayKnowName = contact ? !contact.blocked : isForGroup;
  const isDue = isForGroup && !avatarSentTo().has(recipientOrvelId);
  if (isDue) avatarSentTo().add(recipientOrvelId);
  // All members share one payload. Who has just come would ask each writer for a text that isn't for them.
  const { after } = fields;
  const isForOthers = isText(after) && (await isFromBeforeMember(after, recipientOrvelId));
  const hasPhoto = isDue || isText(fields.senderImage) || fields.senderImageCleared === true;
  return JSON.stringify({
    ...fields,
    senderName: mayKnowName ? displayName : "",
    senderColor: mayKnowName ? avatarColor : undefined,
    ...(isForOthers && { after: undefined }),
    ...(isText(fields.senderStatus) && { senderStatus: mayKnowName ? profileStatus : undefined }),
    ...(hasPhoto && { senderImageCleared: undefined, ...(await ownAvatarFor(contact)) }),
  });
}
