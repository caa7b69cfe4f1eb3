import { tryFromB64 } from "@/utils/encoding";
import { isNumber, isRecord, isText } from "@/utils/json";

export type Fields = Record<string, unknown>;

/** What a client asks and doesn't get. `code` is the `error` that it reads. */
export class Refusal extends Error {
  constructor(
    readonly code: string,
    readonly status = 400,
    /** Further fields of the answer. */
    readonly details: Fields = {},
  ) {
    super(code);
  }
}

const MAX_TEXT_LENGTH = 1000;

export function fieldsOf(value: unknown): Fields {
  if (!isRecord(value)) throw new Refusal("malformed");
  return value;
}

export function textOf(fields: Fields, name: string, maxLength = MAX_TEXT_LENGTH): string {
  const value = fields[name];
  if (!isText(value) || value === "" || value.length > maxLength) {
    throw new Refusal(`malformed:${name}`);
  }
  return value;
}

export function numberOf(fields: Fields, name: string): number {
  const value = fields[name];
  if (!isNumber(value)) throw new Refusal(`malformed:${name}`);
  return value;
}

/** The items of a list of records. */
export function recordsOf(fields: Fields, name: string, maxCount: number): Fields[] {
  const value = fields[name];
  if (!Array.isArray(value) || value.length > maxCount) throw new Refusal(`malformed:${name}`);
  return value.map(fieldsOf);
}

/** Base64 of exactly `length` bytes, or of any number. */
export function bytesOf(fields: Fields, name: string, length?: number): Uint8Array {
  const text = textOf(fields, name, length ? MAX_TEXT_LENGTH * 4 : Number.POSITIVE_INFINITY);
  const bytes = tryFromB64(text, length);
  if (!bytes) throw new Refusal(`malformed:${name}`);
  return bytes;
}
