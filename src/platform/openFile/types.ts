interface OpenOptions {
  mimeType?: string;
  /** Over the choice of apps; the file's name where there is none. */
  title?: string;
}

/**
 * Hands a file of ours to another app that the user chooses. Fails when there is none. The name is
 * what the other app, or the folder of downloads, sees.
 */
export type OpenFile = (uri: string, name: string, options?: OpenOptions) => Promise<void>;

/** Shows a file of ours in the app that the phone has for its kind. Where there is none, as above. */
export type OpenDocument = (uri: string, name: string) => Promise<void>;

export type CanOpenFiles = () => Promise<boolean>;
