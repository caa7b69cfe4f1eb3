/*
 * Turns a message into a short preview and seals it for one recipient. `previewFromPayload` picks
 * what to announce, with `previewFromBody` reading the markers of a body; `sealNotifyPreview` then
 * has the preview encoded within a byte limit, signed, framed to a fixed size and encrypted under
 * a key from a Diffie-Hellman exchange. The signature lies inside the encrypted frame. Sizes,
 * context strings and field order are a format shared with the reader, so a change on one side
 * alone breaks opening or verifying.
 */
import { isViewOnce } from "@/types/markers";
import { concatBytes, toB64, utf8 } from "@/utils/encoding";
import { isRecord, isText, parseRecord } from "@/utils/json";
import { aeadChacha20Poly1305IetfEncrypt, hkdfSHA256, type KeyPair, nacl } from "./primitives";

/**
 * A signed summary of a message, of always the same size, that a recipient's notification key
 * alone can read.
 */

const NP_SIG_CONTEXT = "orvel-np-v1";
const NP_INFO = "orvel-notify-preview-v1";
const NP_PLAINTEXT_BYTES = 448;
/**
 * The ephemeral public key of 32 bytes, the 448 encrypted ones and a tag of 16.
 */
const NP_SEALED_BYTES = 496;
/**
 * Base64 writes 4 characters for every 3 bytes begun: 496 bytes make 166 groups.
 */
export const NP_B64_LENGTH = 664;

const KEY_BYTES = 32;
const SIGNATURE_BYTES = 64;
const LENGTH_BYTES = 2;
/**
 * 448 - 2 - 64 = 382 bytes for the JSON.
 */
const MAX_INNER_BYTES = NP_PLAINTEXT_BYTES - LENGTH_BYTES - SIGNATURE_BYTES;
/**
 * In UTF-16 units. Each takes at least one byte, so a text cut here is still over the limit and
 * goes on to get its ellipsis.
 */
const MAX_SHORTENED_LENGTH = 2_000;
/** Every key is used once. */
const ZERO_NONCE = new Uint8Array(12);

/** Kinds that a body names by its marker alone. */
const MARKER_KINDS = ["gif", "sticker", "image", "video", "multi", "audio", "location"] as const;

/**
 * A name added to `MARKER_KINDS` becomes a kind here and is recognised in bodies too.
 */
type PreviewKind =
  | (typeof MARKER_KINDS)[number]
  | "text"
  | "viewonce"
  | "file"
  | "poll"
  | "post"
  | "call"
  | "videocall"
  | "other";

interface BodyPreview {
  kind: PreviewKind;
  text?: string;
}

export interface NotifyPreview extends BodyPreview {
  /** The sender's Orvel ID. */
  from: string;
  /** The group's id. */
  group?: string;
}

/**
 * A blank text leaves the field out instead of setting it to an empty string.
 */
const withText = (kind: PreviewKind, text: string | undefined): BodyPreview => {
  const trimmed = text?.trim();
  return trimmed ? { kind, text: trimmed } : { kind };
};

export function previewFromBody(body: string | null | undefined): BodyPreview {
  if (!body) return { kind: "other" };
  if (!body.startsWith("[")) return { kind: "text", text: body };
  if (body.startsWith("[poll:") && body.endsWith("]")) {
    // From `[poll: Where? |a|b]` this takes ` Where? `, which `withText` trims to `Where?`.
    return withText("poll", body.slice("[poll:".length, -1).split("|", 1)[0]);
  }
  const kind = MARKER_KINDS.find((name) => body.startsWith(`[${name}:`));
  if (kind) return { kind };
  if (isViewOnce({ body })) return { kind: "viewonce" };
  if (body.startsWith("[file:")) {
    return withText("file", body.slice("[file:".length).split(":", 1)[0]);
  }
  const post = /^\[post:[a-z]{0,8}\]/.exec(body);
  if (post) return withText("post", body.slice(post[0].length));
  // Comes last, since it would take the markers above for unknown ones. A word with a colon is a
  // marker that must not be shown raw; other bracketed text was typed as it is.
  return /^\[[a-z_]+:/.test(body) ? { kind: "other" } : { kind: "text", text: body };
}

/** Null when the message is announced without a preview, or not at all. */
export function previewFromPayload(payloadJson: string, from: string): NotifyPreview | null {
  const payload = parseRecord(payloadJson);
  const previewOf = (body: unknown) => previewFromBody(isText(body) ? body : null);
  switch (payload?.type) {
    case "direct_msg":
      return { from, ...previewOf(payload.text) };
    case "view_once":
      return { from, kind: "viewonce" };
    case "group_msg": {
      const { groupId, body, dissolved, left } = payload;
      const isControl = isText(body) && body.startsWith("[group:");
      // Control messages, and those that tell of a group's end or of someone leaving, get no
      // preview.
      if (!isText(groupId) || isControl || dissolved === true || left === true) return null;
      return { from, group: groupId, ...previewOf(body) };
    }
    case "call_signal": {
      const signal = isText(payload.text) ? parseRecord(payload.text) : null;
      if (signal?.event !== "call:invite:v2") return null;
      const isVideo = isRecord(signal.msg) && signal.msg.media === "video";
      return { from, kind: isVideo ? "videocall" : "call" };
    }
    default:
      return null;
  }
}

/** Shortens the text until the record fits. */
export function encodeInner({ from, kind, text, group }: NotifyPreview): Uint8Array {
  // JSON.stringify leaves out undefined fields, so an empty text or a missing group costs no
  // bytes.
  const encode = (t: string | undefined) =>
    utf8(JSON.stringify({ v: 1, f: from, k: kind, t: t || undefined, g: group }));
  // Of a long text the beginning is enough to shorten: it is encoded anew for each member of a group.
  const beginning = text?.slice(0, MAX_SHORTENED_LENGTH);
  let inner = encode(beginning);
  // Array.from splits by code point, so that no surrogate pair is cut in two.
  let characters = inner.length > MAX_INNER_BYTES ? Array.from(beginning ?? "") : [];
  while (inner.length > MAX_INNER_BYTES && characters.length > 0) {
    const excess = inner.length - MAX_INNER_BYTES;
    // Counts four bytes for a character, the most that UTF-8 needs, so as not to drop too many;
    // the extra one helps to make room for the ellipsis. With shorter characters it takes more
    // rounds: 1000 times x from sender A is 1033 bytes, 651 too many, and the first round drops
    // 164.
    const dropped = Math.ceil(excess / 4) + 1;
    characters = characters.slice(0, Math.max(0, characters.length - dropped));
    inner = encode(characters.length > 0 ? `${characters.join("")}…` : undefined);
  }
  // Reached when the sender and group are too long even without a text.
  if (inner.length > MAX_INNER_BYTES) throw new Error("notifyPreview: preview does not fit");
  return inner;
}

/**
 * With the recipient's key among the signed bytes, a signature doesn't verify for a preview sealed
 * to someone else.
 */
const previewSignedBytes = (notificationKey: Uint8Array, inner: Uint8Array): Uint8Array =>
  concatBytes(utf8(NP_SIG_CONTEXT), notificationKey, inner);

/**
 * Length, inner record, signature, then zeros up to the fixed size, which hide how long the text
 * is. An inner record of 43 bytes puts the signature at 45 to 108.
 */
function framePreview(inner: Uint8Array, signature: Uint8Array): Uint8Array {
  if (inner.length > MAX_INNER_BYTES || signature.length !== SIGNATURE_BYTES) {
    throw new Error("notifyPreview: bad frame");
  }
  const frame = new Uint8Array(NP_PLAINTEXT_BYTES);
  new DataView(frame.buffer).setUint16(0, inner.length);
  frame.set(inner, LENGTH_BYTES);
  frame.set(signature, LENGTH_BYTES + inner.length);
  return frame;
}

/**
 * A given ephemeral pair must not serve twice for the same recipient: it would yield the same key
 * again, with the same nonce.
 */
export function sealNotifyPreview(
  notificationKey: Uint8Array,
  preview: NotifyPreview,
  sign: (bytes: Uint8Array) => Uint8Array,
  givenEphemeral?: KeyPair,
): string {
  if (notificationKey.length !== KEY_BYTES) {
    throw new Error("notifyPreview: recipient key must be 32 bytes");
  }
  const inner = encodeInner(preview);
  const frame = framePreview(inner, sign(previewSignedBytes(notificationKey, inner)));
  const secrets = [frame];
  try {
    const ephemeral = givenEphemeral ?? nacl.box.keyPair();
    // A given pair belongs to the caller and isn't wiped.
    if (!givenEphemeral) secrets.push(ephemeral.secretKey);
    const shared = nacl.scalarMult(ephemeral.secretKey, notificationKey);
    secrets.push(shared);
    const salt = concatBytes(ephemeral.publicKey, notificationKey);
    const key = hkdfSHA256(shared, salt, NP_INFO, KEY_BYTES);
    secrets.push(key);
    const box = aeadChacha20Poly1305IetfEncrypt(key, ZERO_NONCE, frame);
    const sealed = concatBytes(ephemeral.publicKey, box);
    if (sealed.length !== NP_SEALED_BYTES) throw new Error("notifyPreview: bad sealed size");
    return toB64(sealed);
  } finally {
    // Runs after a failure too; by then the result is already a string of its own.
    for (const secret of secrets) secret.fill(0);
  }
}
