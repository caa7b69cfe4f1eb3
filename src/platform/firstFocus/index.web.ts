/** Fields take the focus by themselves here, as they are drawn. */
export const FIRST_FOCUS_DELAY_MS: number | null = null;
