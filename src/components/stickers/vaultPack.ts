/*
 * Ties the key of a sticker to its label and to the component that draws it. A key has to be
 * unique and to stay as it is: messages carry it, so those already sent would no longer match a
 * renamed one. Nothing is drawn here, as the list holds the components and leaves rendering to
 * whoever looks them up.
 */
import type { ComponentType } from "react";
import { StickerNope, StickerOK, StickerOnline, StickerRead, StickerTyping } from "./answers";
import { StickerBRB, StickerHeart, StickerLOL, StickerParanoid, StickerShhh } from "./moods";
import type { StickerProps } from "./parts";
import {
  StickerBurn,
  StickerKeys,
  StickerLock,
  StickerOTR,
  StickerSealed,
  StickerZK,
} from "./secrets";

/**
 * The list makes these readonly, and itself too, so the type checker refuses code that adds,
 * reorders or changes entries.
 */
interface Sticker {
  /** What travels in a message in place of the drawing. */
  key: string;
  /** For screen readers. */
  label: string;
  /**
   * The component itself and not an element, so one entry can be drawn many times, with other
   * props each time.
   */
  Component: ComponentType<StickerProps>;
}

/** The app's own stickers, in the order of the picker. */
export const VAULT_PACK: readonly Readonly<Sticker>[] = [
  { key: "vault_sealed", label: "Sealed", Component: StickerSealed },
  { key: "vault_burn", label: "Burn", Component: StickerBurn },
  { key: "vault_lock", label: "Locked", Component: StickerLock },
  { key: "vault_ok", label: "OK", Component: StickerOK },
  { key: "vault_nope", label: "Nope", Component: StickerNope },
  { key: "vault_typing", label: "Typing", Component: StickerTyping },
  { key: "vault_read", label: "Read", Component: StickerRead },
  { key: "vault_online", label: "Online", Component: StickerOnline },
  { key: "vault_heart", label: "Heart", Component: StickerHeart },
  { key: "vault_zk", label: "Zero KN", Component: StickerZK },
  { key: "vault_brb", label: "BRB", Component: StickerBRB },
  { key: "vault_shhh", label: "Shhh", Component: StickerShhh },
  { key: "vault_keys", label: "Handshake", Component: StickerKeys },
  { key: "vault_paranoid", label: "Paranoid", Component: StickerParanoid },
  { key: "vault_lol", label: "LOL", Component: StickerLOL },
  { key: "vault_otr", label: "OTR", Component: StickerOTR },
];
