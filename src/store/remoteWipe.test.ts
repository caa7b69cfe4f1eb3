/*
 * Checks that a panic link erases everything only when its token is the stored one and its
 * signature comes from the user's own key. Each test starts with a fresh identity and a stored
 * token signed by it. The mocked reset shows whether a wipe was started.
 */
import { beforeEach, expect, it, vi } from "vitest";
import { createIdentity, type Identity } from "@/crypto/identity";
import { vault } from "@/crypto/vault";
import { copySensitiveText } from "@/platform/clipboard/copying";
import { paste } from "@/platform/clipboard/index.node";
import { toB64, utf8 } from "@/utils/encoding";
import { ss } from "@/utils/secureStore";
import { useIdentity } from "./identity";
import { handlePanicDeepLink } from "./remoteWipe";

const TOKEN = "a+b/c=";
let identity: Identity;
const reset = vi.fn(async () => true);
const sign = (text: string, by = identity) => toB64(vault.sign(by.signingSecretKey, utf8(text)));
/**
 * For the token "a+b/c=" the link carries "a%2Bb%2Fc%3D". In the signature only "=" is escaped, as
 * decodeURIComponent leaves a raw "+" or "/" as it is.
 */
const linkOf = (token: string, signature: string) =>
  `corvane://panic?token=${encodeURIComponent(token)}&sig=${signature.replaceAll("=", "%3D")}`;

beforeEach(async () => {
  await vault.unlock("self");
  identity = createIdentity("self");
  reset.mockClear();
  useIdentity.setState({ identity, reset });
  const config = { remoteToken: TOKEN, remoteTokenSig: sign(TOKEN) };
  await ss.set("orvel.panic.v1", JSON.stringify(config));
});

it("erases everything for the user's own link, also what was copied a moment ago", async () => {
  await copySensitiveText("meet me at the bridge");
  expect(await handlePanicDeepLink(linkOf(TOKEN, sign(TOKEN)))).toBe(true);
  expect(reset).toHaveBeenCalledOnce();
  expect(paste()).toBe("");
});

it("leaves everything as it is for any other link", async () => {
  const stranger = createIdentity("self");
  // In turn: no query, no signature, a signature of another text, one by another key, a
  // well-signed token that isn't stored, and a signature "%2", which can't be decoded and so
  // counts as missing.
  const links = [
    "corvane://panic",
    `corvane://panic?token=${encodeURIComponent(TOKEN)}`,
    linkOf(TOKEN, sign("another token")),
    linkOf(TOKEN, sign(TOKEN, stranger)),
    linkOf("an older token", sign("an older token")),
    `corvane://panic?token=${encodeURIComponent(TOKEN)}&sig=%2`,
  ];
  for (const link of links) expect(await handlePanicDeepLink(link)).toBe(false);
  // Without a stored token even the link that erased everything above is refused.
  await ss.delete("orvel.panic.v1");
  expect(await handlePanicDeepLink(linkOf(TOKEN, sign(TOKEN)))).toBe(false);
  expect(reset).not.toHaveBeenCalled();
});
