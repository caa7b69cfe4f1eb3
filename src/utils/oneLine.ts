/** Line breaks, and what turns the direction of the text around it. */
const NOT_IN_A_LINE = /[\p{Cc}\u2028-\u202e\u2066-\u2069]+/gu;

/** A name that somebody else has chosen, unable to pass for the app's own words around it. */
export const oneLine = (text: string): string => text.replace(NOT_IN_A_LINE, " ");
