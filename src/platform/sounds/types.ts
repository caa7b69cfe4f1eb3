/** What an imported sound file is: a number on Android, an address in the browser. */
export type SoundFile = number | string | { uri: string };

/** Both take effect at once: of two calls, the later one holds. */
export interface SoundPlayer {
  /** From the beginning, also while it still plays. */
  start(loops: boolean): Promise<void>;
  stop(): Promise<void>;
}

export interface Sounds {
  /** No sound in the background, no recording, and the silent switch is respected. */
  setMode(): Promise<void>;
  load(file: SoundFile): Promise<SoundPlayer>;
}
