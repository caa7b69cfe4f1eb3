export interface Accelerometer {
  /** Hears ten times a second how strongly the phone is moved, in g. Returns the end of it. */
  follow(onStrength: (g: number) => void): () => void;
}
