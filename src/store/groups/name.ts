/** As much of a group's name as every phone takes. */
const MAX_GROUP_NAME_LENGTH = 256;

export const isNameTooLong = (name: string): boolean => name.length > MAX_GROUP_NAME_LENGTH;

/** A database can't keep control characters and halves of an emoji: the signature would no longer fit. */
export const storableName = (name: string): string => name.replace(/[\p{Cc}\p{Cs}]+/gu, " ").trim();

/** Never ends with half a character. */
export const shortenedName = (name: string): string =>
  name.slice(0, MAX_GROUP_NAME_LENGTH).replace(/[\uD800-\uDBFF]$/, "");

/** A letter of another script takes up to nine characters there: more of them make a QR code unreadable. */
const MAX_LENGTH_IN_LINK = 120;

export function nameInLink(name: string): string {
  const letters = [...storableName(name)];
  while (encodeURIComponent(letters.join("")).length > MAX_LENGTH_IN_LINK) letters.pop();
  return letters.join("").trim();
}

/** Of a group that is on this phone, after a message that names it. */
export const nameAfter = (known: string, told: string): string =>
  told && !isNameTooLong(told) ? told : known;
