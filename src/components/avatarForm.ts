import { PERSON_MAX_PIXELS, pixelsOfDataUri } from "@/platform/pictures/pictureSize";

/** A picture is never loaded from the web: its address may be a peer's choice, and would bypass Tor. */
const LOCAL_PICTURE = /^(file:\/\/|content:\/\/|data:|blob:)/;

const canBeDrawn = (address: string | null | undefined): address is string =>
  LOCAL_PICTURE.test(address ?? "") &&
  (!address?.startsWith("data:") || pixelsOfDataUri(address) <= PERSON_MAX_PIXELS);

export type AvatarForm =
  | { kind: "photo"; uri: string }
  | { kind: "group" }
  | { kind: "identicon"; seed: string }
  | { kind: "initial"; text: string; system: boolean };

interface AvatarContent {
  name?: string | null;
  photoUri?: string | null;
  group?: boolean;
  seed?: string | null;
}

function initial(name: string): { text: string; system: boolean } {
  const first = String.fromCodePoint(name.codePointAt(0) ?? 0x3f);
  const system = (first.codePointAt(0) ?? 0) > 255;
  return { text: system ? first : first.toUpperCase(), system };
}

/** Which of its forms an avatar takes: the first that applies. */
export function avatarForm({ name, photoUri, group, seed }: AvatarContent): AvatarForm {
  const shownName = typeof name === "string" ? name.trim() : "";
  const uri = [photoUri, shownName].find(canBeDrawn);
  if (uri) return { kind: "photo", uri };
  if (group) return { kind: "group" };
  if (seed) return { kind: "identicon", seed };
  return { kind: "initial", ...initial(shownName) };
}
