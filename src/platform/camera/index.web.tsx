/*
 * Asks the browser for the camera and reads QR codes from its picture. Access and request both go
 * through answerOf, which looks for a camera first and takes an error for a refusal. The view
 * opens a stream of its own and reads it in a loop; when it is unmounted, one abort signal ends
 * the loop and switches the camera off.
 */
import { useEffect, useEffectEvent, useRef } from "react";
import { guarded } from "../faults";
import { pause } from "../time/pause";
import type { Camera, CameraAccess, CodeReaderView } from "./types";

export type { CameraAccess } from "./types";

const BACK_CAMERA = { facingMode: "environment", width: { ideal: 1280 } };
const READ_INTERVAL_MS = 200;

async function hasCamera(): Promise<boolean> {
  if (!navigator.mediaDevices) return false; // as on a page without a secure address
  const devices = await navigator.mediaDevices.enumerateDevices();
  return devices.some(({ kind }) => kind === "videoinput");
}

function stop(stream: MediaStream): void {
  for (const track of stream.getTracks()) track.stop();
}

async function isGranted(): Promise<boolean> {
  const { state } = await navigator.permissions.query({ name: "camera" as PermissionName });
  return state === "granted";
}

async function askForCamera(): Promise<boolean> {
  // The stream is opened only to bring up the browser's question. Unless it is stopped, the camera
  // would stay on.
  stop(await navigator.mediaDevices.getUserMedia({ video: BACK_CAMERA }));
  return true;
}

/** A browser refuses by an error; some don't tell before they are asked. */
async function answerOf(granted: () => Promise<boolean>): Promise<CameraAccess> {
  if (!(await hasCamera())) return "absent";
  return (await granted().catch(() => false)) ? "granted" : "denied";
}

export const camera: Camera = {
  access: () => guarded("camera", "access", () => answerOf(isGranted)),
  request: () => guarded("camera", "request", () => answerOf(askForCamera)),
};

/** Until the signal: the camera must go off even when it has only just come on. */
async function watch(
  view: HTMLVideoElement,
  signal: AbortSignal,
  onCode: (text: string) => void,
): Promise<void> {
  const stream = await navigator.mediaDevices.getUserMedia({ video: BACK_CAMERA });
  // The view may have closed while the browser was still asking. An abort that is past isn't told
  // to a new listener, so the one below would never stop this stream.
  if (signal.aborted) return stop(stream);
  signal.addEventListener("abort", () => stop(stream));
  view.srcObject = stream;
  await view.play();

  const { readCodes } = await import("./readCodes.web");
  while (!signal.aborted) {
    // A picture that can't be read counts as one without codes, so that the loop goes on.
    const codes = await readCodes(view).catch(() => []);
    if (!signal.aborted) codes.forEach(onCode);
    await pause(READ_INTERVAL_MS);
  }
}

export const CodeReader: CodeReaderView = ({ onCode }) => {
  const video = useRef<HTMLVideoElement>(null);
  // Calls the latest onCode from an effect that runs once per mount, so a new callback doesn't
  // start the camera anew.
  const report = useEffectEvent(onCode);
  useEffect(() => {
    const closing = new AbortController();
    const view = video.current;
    if (view) watch(view, closing.signal, (text) => report(text)).catch(() => {}); // it stays black
    return () => closing.abort();
  }, []);
  return <video ref={video} muted playsInline aria-hidden style={FILLING} />;
};

const FILLING = {
  position: "absolute",
  width: "100%",
  height: "100%",
  objectFit: "cover",
} as const;
