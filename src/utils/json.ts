/** Undefined for text that is missing or isn't JSON. */
export function parseJson(text: string | null | undefined): unknown {
  if (!text) return undefined;
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

export const isText = (value: unknown): value is string => typeof value === "string";

/** JSON can hold numbers that are too large to be one: "1e999". */
export const isNumber = (value: unknown): value is number => Number.isFinite(value);

export const isCount = (value: unknown): value is number =>
  Number.isSafeInteger(value) && Number(value) >= 0;

/** The last one that a `Date` can hold, epoch ms. */
export const LAST_TIME = 8_640_000_000_000_000;

export const isTime = (value: unknown): value is number => isCount(value) && value <= LAST_TIME;

/** In whole milliseconds, whoever told it. Null for what no calendar has. */
export function wholeTime(value: unknown): number | null {
  const time = isNumber(value) ? Math.round(value) : null;
  return isTime(time) ? time : null;
}

export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === "object" && value !== null && !Array.isArray(value);

/** Null when the text holds no JSON object. */
export function parseRecord(text: string | null | undefined): Record<string, unknown> | null {
  const value = parseJson(text);
  return isRecord(value) ? value : null;
}

/** The entries of a JSON array that pass; null when the text holds no array. */
export function parseList<T>(
  text: string | null | undefined,
  isEntry: (value: unknown) => value is T,
): T[] | null {
  const value = parseJson(text);
  return Array.isArray(value) ? value.filter(isEntry) : null;
}
