export interface CallAudio {
  /** There is more than one place where a call can be heard. */
  hasEarpiece: boolean;
  /** Recording, also in the background, whatever the ringer's switch says. */
  setCallMode(isEarpiece: boolean): Promise<void>;
  /** As before any call. */
  setIdleMode(): Promise<void>;
  /** Leads the sound to headset, earpiece or loudspeaker. Null on phones without such a manager. */
  routing: AudioRouting | null;
}

export interface AudioRouting {
  start(media: "audio" | "video"): void;
  stop(): void;
  forceSpeaker(on: boolean): void;
}
