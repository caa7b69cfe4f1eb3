/**
 * Lets the user choose a folder of the phone, and puts a copy of our file there. False when none was
 * chosen. Fails when the copy does, of which nothing is left then.
 */
export type KeepFile = (uri: string, name: string, mimeType: string) => Promise<boolean>;
