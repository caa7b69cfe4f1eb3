export interface SharedText {
  message: string;
  /** The link in it, for systems that want it apart. */
  url?: string;
}

/** Lets the user choose an app that takes a text. False where the system doesn't offer that. */
export type OpenShareSheet = (text: SharedText) => Promise<boolean>;
