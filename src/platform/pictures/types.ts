export type PictureStep =
  /** Pixels of the picture as the steps before have left it. */
  | { crop: { x: number; y: number; width: number; height: number } }
  /** The height follows. */
  | { resizeToWidth: number }
  /** Clockwise. */
  | { rotate: 90 | 180 | 270 }
  | { mirror: true };

export interface PictureOptions {
  /** JPEG quality, 0 to 1. */
  quality: number;
  /** The "file://" address to write, in place of what is there. A new file in the cache by default. */
  to?: string;
}

export interface Picture {
  uri: string;
  width: number;
  height: number;
}

export interface Pictures {
  /** In pixels, turned as it is shown. For the same addresses as `edit`. */
  size(uri: string): Promise<{ width: number; height: number }>;
  /**
   * Writes an edited copy as a JPEG file, without the original's metadata. `uri` is a picked
   * picture or a file of the app, never a web address.
   */
  edit(uri: string, steps: PictureStep[], options: PictureOptions): Promise<Picture>;
}
