/*
 * Follows a preview from a message body or payload through shortening and sealing, and back. The
 * two tables settle what is announced and as which kind. The last test seals a preview and reads
 * it again with `open`, which takes the cipher from Node, while key agreement and HKDF come from
 * the same primitives as in the sealing code.
 */
import { createDecipheriv } from "node:crypto";
import { expect, it } from "vitest";
import { concatBytes, fromB64, fromUtf8, utf8 } from "@/utils/encoding";
import {
  encodeInner,
  type NotifyPreview,
  NP_B64_LENGTH,
  previewFromBody,
  previewFromPayload,
  sealNotifyPreview,
} from "./notifyPreview";
import { hkdfSHA256, type KeyPair, nacl, verifyDetached } from "./primitives";

// The first marker decides, so `[multi:2][image:x]` is a multi. A poll without its closing bracket
// and a post tag of capitals or of nine letters end as other, but `[note] x` has no colon after
// its word and stays a text.
it.each([
  ["hello [x]", { kind: "text", text: "hello [x]" }],
  ["[poll: Where? |a|b]", { kind: "poll", text: "Where?" }],
  ["[poll:|a|b]", { kind: "poll" }],
  ["[poll:Where?|a", { kind: "other" }],
  ["[file:a.pdf:blob:x]", { kind: "file", text: "a.pdf" }],
  ["[post:gs] News ", { kind: "post", text: "News" }],
  ["[post:G]x", { kind: "other" }],
  ["[post:abcdefghi]x", { kind: "other" }],
  ["[contact:Ann:1]", { kind: "other" }],
  ["[viewonce]", { kind: "viewonce" }],
  ["[multi:2][image:x]", { kind: "multi" }],
  ["[note] x", { kind: "text", text: "[note] x" }],
  ["", { kind: "other" }],
])("says of the body %j %j", (body, preview) => {
  expect(previewFromBody(body)).toEqual(preview);
});

/**
 * The signal is a JSON text within the payload's JSON, so it is parsed on its own and can be
 * malformed on its own.
 */
const invite = (media: string) => JSON.stringify({ event: "call:invite:v2", msg: { media } });
it.each<[object, Omit<NotifyPreview, "from"> | null]>([
  [
    { type: "direct_msg", text: "hi" },
    { kind: "text", text: "hi" },
  ],
  [{ type: "view_once", text: "x" }, { kind: "viewonce" }],
  [
    { type: "group_msg", groupId: "g", body: "hi" },
    { kind: "text", text: "hi", group: "g" },
  ],
  [{ type: "group_msg", groupId: "g", body: "[group:meta]" }, null],
  [{ type: "group_msg", groupId: "g", body: "bye", left: true }, null],
  [{ type: "call_signal", text: invite("video") }, { kind: "videocall" }],
  [{ type: "call_signal", text: invite("audio") }, { kind: "call" }],
  [{ type: "call_signal", text: "{" }, null],
  [{ type: "typing" }, null],
])("announces the payload %j as %j", (payload, preview) => {
  expect(previewFromPayload(JSON.stringify(payload), "A")).toEqual(
    preview && { from: "A", ...preview },
  );
});

it("shortens a text between characters until it fits", () => {
  const inner = fromUtf8(encodeInner({ from: "A", kind: "text", text: "x".repeat(1000) }));
  expect(inner).toMatch(/^\{"v":1,"f":"A","k":"text","t":"x+…"\}$/);
  // 300 emoji make 1233 bytes, 851 too many, so 214 characters go at once. The 86 left, with the
  // ellipsis, make 380 bytes. A cut through a surrogate pair would fail the pattern below.
  const emoji = encodeInner({ from: "A", kind: "text", text: "👋".repeat(300) });
  expect(emoji.length).toBeLessThanOrEqual(382);
  expect(fromUtf8(emoji)).toMatch(/^\{"v":1,"f":"A","k":"text","t":"(👋)+…"\}$/u);
  // There is no text to shorten here, and the sender alone is over the limit.
  expect(() => encodeInner({ from: "A".repeat(400), kind: "text" })).toThrow("does not fit");
});

/** As the recipient's notification service reads it. */
function open(sealed: string, recipient: KeyPair) {
  const bytes = fromB64(sealed);
  const epk = bytes.slice(0, 32);
  const shared = nacl.scalarMult(recipient.secretKey, epk);
  const salt = concatBytes(epk, recipient.publicKey);
  const key = hkdfSHA256(shared, salt, "orvel-notify-preview-v1");
  const decipher = createDecipheriv("chacha20-poly1305", key, new Uint8Array(12), {
    authTagLength: 16,
  });
  // The tag has to be set before `final`, which throws when it doesn't match.
  decipher.setAuthTag(bytes.slice(-16));
  const frame = concatBytes(decipher.update(bytes.slice(32, -16)), decipher.final());
  // The length prefix is big-endian and doesn't count itself, hence the 2; the signature follows
  // right after the inner record.
  const end = 2 + new DataView(frame.buffer).getUint16(0);
  return { inner: frame.slice(2, end), signature: frame.slice(end, end + 64) };
}

it("is read with the notification key, and signed", () => {
  const recipient = nacl.box.keyPair();
  const sender = nacl.sign.keyPair();
  const sign = (bytes: Uint8Array) => nacl.sign.detached(bytes, sender.secretKey);
  const preview: NotifyPreview = { from: "A", kind: "text", text: "hi", group: "g" };
  const sealed = sealNotifyPreview(recipient.publicKey, preview, sign);
  expect(sealed).toHaveLength(NP_B64_LENGTH);

  const { inner, signature } = open(sealed, recipient);
  expect(fromUtf8(inner)).toBe('{"v":1,"f":"A","k":"text","t":"hi","g":"g"}');
  const signed = concatBytes(utf8("orvel-np-v1"), recipient.publicKey, inner);
  expect(verifyDetached(signed, signature, sender.publicKey)).toBe(true);
});
