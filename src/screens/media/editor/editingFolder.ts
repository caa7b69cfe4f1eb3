import { randomUuid } from "@/crypto/uuid";
import { files } from "@/platform/files";

/** Files that don't outlast the app's end. */
export const editingFolder = (): string => `${files.cacheDirectory}editing/`;

/** For pictures that are being edited. Each editor has its own, and deletes it in the end. */
export const newEditingFolder = (): string => `${editingFolder()}${randomUuid()}/`;

/** For the start: an app that was killed has left them. */
export const removeLeftEdits = (): Promise<void> => files.remove(editingFolder());
