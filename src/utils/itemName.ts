/** Item names of the secure store hold no "+", "/" or "=": base64 becomes base64url. */
export const keySafe = (id: string): string =>
  id.replaceAll("+", "-").replaceAll("/", "_").replace(/=+$/, "");

/** A phone's key store takes no others, not even to delete them. */
export const isItemName = (name: string): boolean => /^[\w.-]+$/.test(name);
