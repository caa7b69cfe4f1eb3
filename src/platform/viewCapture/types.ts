import type { ViewInstance } from "react-native";

export interface ViewCapture {
  /**
   * Writes what a view shows into a JPEG file: pictures, lines and texts on its ground. In the browser
   * 1080 pixels wide, on a phone as sharp as its screen.
   */
  capture(view: ViewInstance, options: { quality: number; to: string }): Promise<void>;
}
