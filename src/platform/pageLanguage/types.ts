/** Tells screen readers and spelling checkers which language the screens are in. */
export type ApplyPageLanguage = (code: string) => void;
