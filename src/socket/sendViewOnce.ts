import type { Identity } from "@/crypto/identity";
import type { Contact } from "@/types/contact";

/** PLACEHOLDER of a neighbour's file. */
export async function sendViewOnce(_: {
  identity: Identity;
  contact: Contact;
  kind: "image" | "video" | "audio";
  uri: string;
  caption?: string;
  durationMs?: number;
}): Promise<void> {}
