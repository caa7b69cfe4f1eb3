export interface FileInfo {
  exists: boolean;
  isDirectory: boolean;
  /** Bytes. */
  size: number;
}

/** The app's own two folders. Every file is named by its "file://" address. */
export interface Files extends FileOperations {
  /** Kept until the app deletes it. Ends with "/". */
  readonly documentDirectory: string;
  /** The system may empty it. Ends with "/". */
  readonly cacheDirectory: string;
}

export interface FileOperations {
  info(uri: string): Promise<FileInfo>;
  readBytes(uri: string, offset?: number, length?: number): Promise<Uint8Array>;
  /** Makes the folders that are missing on the way; so do the three below. */
  writeBytes(uri: string, bytes: Uint8Array): Promise<void>;
  appendBytes(uri: string, bytes: Uint8Array): Promise<void>;
  move(from: string, to: string): Promise<void>;
  copy(from: string, to: string): Promise<void>;
  /** A file, or a folder with all that is in it. One that is missing is no failure. */
  remove(uri: string): Promise<void>;
  /** Names of the entries; none for a folder that is missing. */
  list(folderUri: string): Promise<string[]>;
  makeDirectory(uri: string): Promise<void>;
  /** What the app may still write. */
  freeBytes(): Promise<number>;
  /**
   * An address that pictures, players and downloads of this platform can load. A file that has
   * been written anew has another one.
   */
  viewUri(uri: string): Promise<string>;
}
