export interface RecordedFile {
  /** In the cache; whoever gets it sends or deletes it. */
  uri: string;
  durationMs: number;
}

/** One that is under way. */
export interface Recording {
  /** In dB: 0 is the loudest, -60 and less is silence. */
  level(): number;
  /** Comes when the phone takes the microphone away. What was heard until then can still be had. */
  readonly taken: Promise<void>;
  /** Ends it. Null when there was no sound yet. */
  stop(): Promise<RecordedFile | null>;
  /** Ends it, and nothing of it is left. */
  discard(): Promise<void>;
}

export interface Recorder {
  /** Asks the user for the microphone. To be called within `withPickingGuard`. */
  requestAccess(): Promise<boolean>;
  /** Sound in an MPEG-4 file. */
  start(): Promise<Recording>;
}
