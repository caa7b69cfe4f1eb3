/*
 * Builds the HTTP routes that list and register channels, replace their manifests, and serve, set
 * or remove their avatars. No login is involved: a manifest proves itself by its own signature,
 * and avatar changes are verified with the key stored at registration. Handlers refuse by
 * throwing, and they do so before they write, so a refused request leaves the channel as it was.
 */
import {
  deriveChannelId,
  parseAndVerifyManifest,
  verifyAvatarDelete,
  verifyAvatarSet,
} from "@/crypto/channels";
import type { ChannelManifest } from "@/types/channel";
import type { Route } from "../http";
import { bytesOf, type Fields, fieldsOf, Refusal, textOf } from "../input";
import { type Channel, needSignature } from "./channel";

const MAX_MANIFEST_LENGTH = 64 << 10;
const MAX_AVATAR_BYTES = 1 << 20;

/**
 * Registration needs the map itself, because an id is taken even when its channel is deleted; find
 * hides such channels by refusing them.
 */
interface Registry {
  channels: Map<string, Channel>;
  find(id: string): Channel;
  readBlob(id: string): Uint8Array | undefined;
}

/**
 * Gives back the text beside the parsed form: the text is what gets stored and served, the parsed
 * form is for checks.
 */
function manifestOf(fields: Fields): { text: string; manifest: ChannelManifest } {
  const text = textOf(fields, "signedManifestBlob", MAX_MANIFEST_LENGTH);
  const manifest = parseAndVerifyManifest(text);
  // The id must follow from key and salt, so nobody can sign for another channel's id with a key
  // of their own. The number must be a safe integer because the check for stale manifests compares
  // it, and a comparison with NaN is false and would let it through.
  const isSound =
    manifest !== null &&
    Number.isSafeInteger(manifest.manifestSeq) &&
    deriveChannelId(manifest.channelEd25519Pub, manifest.salt) === manifest.channelId;
  if (!isSound) throw new Refusal("bad_manifest");
  return { text, manifest };
}

/**
 * Without an avatar the spread of null adds nothing, so the field is absent and not null.
 */
const listed = ({ manifest, avatar }: Channel) => ({
  signed_manifest_blob: manifest,
  ...(avatar && { avatar_blob_id: avatar.blobId }),
});

const done = { status: 200, body: { ok: true } };

export const channelRoutes = ({ channels, find, readBlob }: Registry): Route[] => [
  {
    name: "GET /public-channels",
    handle: () => {
      const present = [...channels.values()].filter(({ isDeleted }) => !isDeleted);
      return { status: 200, body: { channels: present.map(listed) } };
    },
  },
  {
    name: "POST /public-channels",
    handle: ({ body }) => {
      const fields = fieldsOf(body);
      const { text, manifest } = manifestOf(fields);
      bytesOf(fields, "deliveryTokenHashB64", 32);
      const { channelId: id, manifestSeq, channelEd25519Pub } = manifest;
      // Asks the map and not find, which would report a deleted channel as free.
      if (channels.has(id)) throw new Refusal("already_registered", 409);
      // All fields are read before set runs, so a malformed one leaves nothing registered. The
      // public key is not changed later, even by a new manifest.
      channels.set(id, {
        id,
        publicKey: channelEd25519Pub,
        manifest: text,
        manifestSeq,
        deliveryTokenHash: textOf(fields, "deliveryTokenHashB64"),
        contentKeyEnvelope: textOf(fields, "contentKeyEnvelope"),
        avatar: null,
        posts: [],
        signed: new Map(),
        banned: new Set(),
        isDeleted: false,
        followers: new Set(),
        applications: new Map(),
      });
      return { status: 201, body: { ok: true } };
    },
  },
  {
    name: "GET /public-channels/:id/manifest",
    handle: ({ param }) => ({ status: 200, body: listed(find(param)) }),
  },
  {
    name: "PUT /public-channels/:id/manifest",
    handle: ({ param, body }) => {
      const channel = find(param);
      const { text, manifest } = manifestOf(fieldsOf(body));
      if (manifest.channelId !== param) throw new Refusal("bad_manifest");
      // An equal number is stale too: with 2 stored, 2 gives 409 and 3 passes. Gaps are allowed.
      if (manifest.manifestSeq <= channel.manifestSeq) throw new Refusal("stale_manifest", 409);
      channel.manifest = text;
      channel.manifestSeq = manifest.manifestSeq;
      return done;
    },
  },
  {
    name: "GET /public-channels/:id/avatar",
    handle: ({ param }) => {
      const { avatar } = find(param);
      if (!avatar) throw new Refusal("not_found", 404);
      return { status: 200, body: avatar.octets };
    },
  },
  {
    name: "POST /public-channels/:id/avatar",
    handle: ({ param, body }) => {
      const channel = find(param);
      const fields = fieldsOf(body);
      const blobId = textOf(fields, "blobId");
      // The signature covers the blob's id as well, so it can't be used to set another picture.
      needSignature(
        verifyAvatarSet(param, blobId, bytesOf(fields, "sigB64", 64), channel.publicKey),
      );
      const octets = readBlob(blobId);
      // Catches both a blob that isn't there and an empty one.
      if (!octets?.length) throw new Refusal("unknown_blob", 404);
      if (octets.length > MAX_AVATAR_BYTES) throw new Refusal("too_large", 413);
      channel.avatar = { blobId, octets: octets.slice() }; // blobs expire
      return done;
    },
  },
  {
    name: "DELETE /public-channels/:id/avatar",
    handle: ({ param, body }) => {
      const channel = find(param);
      const signature = bytesOf(fieldsOf(body), "sigB64", 64);
      needSignature(verifyAvatarDelete(param, signature, channel.publicKey));
      // Works without an avatar too, so a repeated removal gets the same answer.
      channel.avatar = null;
      return done;
    },
  },
];
