export interface PlayingAudio {
  seek(positionMs: number): void;
  /** The voice keeps its pitch. */
  setRate(rate: number): void;
  /** Ends it. Reports nothing any more. */
  release(): void;
}

export interface AudioPlayer {
  /** Plays a file from its beginning. Fails when it can't be played. */
  play(
    uri: string,
    options: { rate: number; onPosition: (positionMs: number) => void; onEnd: () => void },
  ): Promise<PlayingAudio>;
}
