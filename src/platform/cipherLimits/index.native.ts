/**
 * The largest file that is encrypted in one call. The native component takes a moment for the
 * largest there are; in steps, in a script that isn't compiled, it would be half a minute.
 */
export const AT_ONCE_MAX_BYTES: number = Number.POSITIVE_INFINITY;
