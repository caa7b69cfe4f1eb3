/** A copy in the cache that belongs to the caller, who deletes it in the end. */
export interface PickedFile {
  uri: string;
  name?: string;
  mimeType?: string;
  /** Bytes. */
  size?: number;
  width?: number;
  height?: number;
  durationMs?: number;
}

/**
 * What the user chooses outside the app. Nothing is given when the user cancels. To be called within
 * `withPickingGuard`.
 */
export interface Pickers {
  /** At most `limit`, in the order in which they were chosen. */
  pickPictures(limit: number): Promise<PickedFile[]>;
  pickVideo(): Promise<PickedFile | null>;
  /** Fails with a text for the user where one of them is larger. */
  pickDocuments(maxBytes?: number): Promise<PickedFile[]>;
  takePicture(): Promise<PickedFile | null>;
}

/** The user doesn't let the app use the gallery, the camera or the microphone. */
export class PickerDeniedError extends Error {
  override name = "PickerDeniedError";
}
