/**
 * Hands a file of ours to another app that the user chooses. Fails when there is none. The name is
 * what the other app, or the folder of downloads, sees.
 */
export type OpenFile = (uri: string, name: string) => Promise<void>;
