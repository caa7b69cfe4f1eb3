/** The slot of the first profile, "self" while there is no list. */
export const primarySlotOf = (slots: readonly string[] | null | undefined): string =>
  slots?.[0] ?? "self";
