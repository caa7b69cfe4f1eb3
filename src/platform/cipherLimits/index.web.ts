/**
 * The largest file that is encrypted in one call. A larger one would hold up the interface here, and
 * is worked through in steps.
 */
export const AT_ONCE_MAX_BYTES = 1 << 20;
