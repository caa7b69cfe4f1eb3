/** Short cues for the hand. A device that can't give one says nothing. */
export interface Haptics {
  impact(strength: "light" | "heavy"): void;
  success(): void;
}
