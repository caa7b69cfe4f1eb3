import type { ReactNode } from "react";

/** "absent": there is no camera. */
export type CameraAccess = "granted" | "denied" | "absent";

export interface Camera {
  access(): Promise<CameraAccess>;
  /** Asks the user. Where the system no longer does, it opens the app's settings. */
  request(): Promise<CameraAccess>;
}

interface CodeReaderProps {
  /** Called again and again while a code is in view. */
  onCode: (text: string) => void;
}

/** Fills its container with what the back camera sees, and reads the QR codes in it. */
export type CodeReaderView = (props: CodeReaderProps) => ReactNode;
