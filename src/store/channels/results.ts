/** How actions tell that something they expect has gone wrong. */
export const refuse = (error?: string) => ({ ok: false, error }) as const;

/** What the decoy gets to hear: it has no network. */
export const OFFLINE = refuse("relay_unreachable");

/** What a failed request says of itself. */
export const wordOf = (error: unknown, otherwise: string): string =>
  (error instanceof Error && error.message) || otherwise;
