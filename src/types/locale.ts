/** The languages of the app, in the order in which they are offered. */
export const SUPPORTED_LOCALES = ["en", "it", "es"] as const;
export type Locale = (typeof SUPPORTED_LOCALES)[number];
