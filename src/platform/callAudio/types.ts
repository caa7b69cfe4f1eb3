export interface CallAudio {
  /** There is more than one place where a call can be heard. */
  hasEarpiece: boolean;
  /** Recording, also in the background, whatever the ringer's switch says. */
  setCallMode(isEarpiece: boolean): Promise<void>;
  /** Whether a call waits for its connection, and needs the microphone then. */
  setAwaited(isAwaited: boolean): void;
  /** As before any call. */
  setIdleMode(): Promise<void>;
  /** Leads the sound to headset, earpiece or loudspeaker. Null on phones without such a manager. */
  routing: AudioRouting | null;
}

export interface AudioRouting {
  /** To a headset, else to the earpiece. */
  start(keepsScreenOn: boolean): void;
  /** Settles once the phone's own audio mode is back, which is the one that `start` found. */
  stop(): Promise<void>;
  /** Off leads the sound to where it goes by itself. */
  forceSpeaker(isOn: boolean): void;
  /** Tells after each start, and whenever that changes, whether there is one. Gives the end of it. */
  onHeadset(tell: (isThere: boolean) => void): () => void;
  /** Without it `start` finds no headset that has no wire. */
  canUseBluetooth(): Promise<boolean>;
  /** Asks the user. To be called within `withPickingGuard`. */
  askForBluetooth(): Promise<boolean>;
}
