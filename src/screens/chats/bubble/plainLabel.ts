const MAX_LENGTH = 200;
/** Control characters, and what turns the direction of text: a program could pass for a picture. */
const DECEPTIVE = /[\p{Cc}\u200e\u200f\u2028-\u202e\u2066-\u2069]+/gu;

/** A name that a peer gave to a file, a group or a person, as it is shown. Keeps how a long one ends. */
export function plainLabel(name: string | null | undefined): string {
  const whole = name ?? "";
  const shown =
    whole.length > MAX_LENGTH ? `${whole.slice(0, MAX_LENGTH / 2)}…${whole.slice(-20)}` : whole;
  return shown.replace(DECEPTIVE, "").trim();
}
