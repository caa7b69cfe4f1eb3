/**
 * What a message's text can begin with where it is more than words, as in "[image:<reference>]". Each
 * place that treats them differently has an entry for every one: the type checker names those that a new
 * one lacks.
 */
export const MARKER_TAGS = [
  "image",
  "video",
  "audio",
  "file",
  "multi",
  "viewonce",
  "gif",
  "sticker",
  "location",
  "contact",
  "poll",
  "post",
  "call",
  "group_invite",
  "join_request",
] as const;
export type MarkerTag = (typeof MARKER_TAGS)[number];

export type OfEachMarker<Value> = Readonly<Record<MarkerTag, Value>>;

/** The tags that have one of the values, as alternatives of a regular expression. */
export const tagsWith = <Value>(values: OfEachMarker<Value>, ...wanted: Value[]): string =>
  MARKER_TAGS.filter((tag) => wanted.includes(values[tag])).join("|");

/** Whether a message can be opened only once. Where it is drawn or announced, its text alone says so. */
export const isViewOnce = ({ type, body }: { type?: string; body: string }): boolean =>
  type === "view_once" || /^\[viewonce[\]:]/.test(body);
