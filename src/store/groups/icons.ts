/** What a group can show in place of a photo. */
export const GROUP_ICONS = [
  "\u{1F465}",
  "\u{1F4AC}",
  "\u26A1",
  "\u{1F6E1}\uFE0F",
  "\u{1F512}",
  "\u{1F916}",
  "\u{1F525}",
  "\u{1F451}",
  "\u{1F9CA}",
] as const;

export const isGroupIcon = (value: string): boolean =>
  (GROUP_ICONS as readonly string[]).includes(value);
