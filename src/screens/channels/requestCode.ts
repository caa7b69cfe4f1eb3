const GROUPS = /.{4}(?=.)/g;
const SHOWN_KEY_LENGTH = 16;

/**
 * What tells one application from another, for both sides to compare. A relay could show the owner one
 * with a key of its own.
 */
export const codeOfRequest = (epkB64: string): string =>
  epkB64.slice(0, SHOWN_KEY_LENGTH).replace(GROUPS, "$& ");
