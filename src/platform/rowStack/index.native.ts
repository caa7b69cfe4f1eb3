/**
 * Empty, so what holds the rows keeps its default layout.
 */
export const ROW_STACK = {};
