/*
 * Shows the camera's live picture in a dialog over the page and gives one JPEG of it, or null when
 * the user closes it. The stream is opened before anything is drawn, so a refusal leaves no dialog
 * behind. The two buttons and the Escape key settle one promise, and the first to do so decides.
 * However that ends, the tracks are stopped and the dialog is removed.
 */
import { translate } from "@/runtime/services";
import { PickerDeniedError } from "./types";

/** Stands in for the camera app of a phone: a live picture over the page, with a shutter. */

const BACK_CAMERA = { facingMode: "environment", width: { ideal: 1920 }, height: { ideal: 1080 } };
const JPEG_QUALITY = 0.92;

const STYLE = `
  position: fixed; inset: 0; z-index: 10000; background: #000; color: #fff;
  font: 16px system-ui, sans-serif;`;
const VIEW_STYLE = "position: absolute; width: 100%; height: 100%; object-fit: contain;";
const CLOSE_STYLE = `
  position: absolute; top: 16px; left: 16px; width: 48px; height: 48px; border: 0;
  border-radius: 24px; background: rgba(0,0,0,0.5); color: #fff; font-size: 22px;`;
const SHUTTER_STYLE = `
  position: absolute; bottom: 32px; left: calc(50% - 36px); width: 72px; height: 72px;
  border: 5px solid #fff; border-radius: 36px; background: #fff content-box; padding: 4px;`;

function button(label: string, style: string, text = ""): HTMLButtonElement {
  const made = document.createElement("button");
  made.type = "button";
  made.ariaLabel = label;
  made.style.cssText = style;
  made.textContent = text;
  return made;
}

async function openStream(): Promise<MediaStream> {
  try {
    // These constraints are wishes, not demands: a laptop with nothing but a front camera still
    // gives a stream.
    return await navigator.mediaDevices.getUserMedia({ video: BACK_CAMERA });
  } catch (error) {
    // Only a refusal becomes the error for a denied picker. A camera that is missing or busy keeps
    // its own error.
    if (error instanceof DOMException && error.name === "NotAllowedError") {
      throw new PickerDeniedError();
    }
    throw error;
  }
}

async function photograph(view: HTMLVideoElement): Promise<File> {
  const canvas = document.createElement("canvas");
  // The stream's own pixels, not the size on the screen, so the photo doesn't shrink with the
  // window.
  canvas.width = view.videoWidth;
  canvas.height = view.videoHeight;
  canvas.getContext("2d")?.drawImage(view, 0, 0);
  const blob = await new Promise<Blob | null>((resolve) =>
    canvas.toBlob(resolve, "image/jpeg", JPEG_QUALITY),
  );
  if (!blob) throw new Error("no picture from the camera");
  return new File([blob], "photo.jpg", { type: blob.type });
}

/** A photo. Null when it is closed without one. */
export async function openCamera(): Promise<File | null> {
  const stream = await openStream();
  const page = document.createElement("div");
  page.role = "dialog";
  page.ariaLabel = translate("common.camera");
  page.style.cssText = STYLE;
  const view = Object.assign(document.createElement("video"), { muted: true, playsInline: true });
  view.style.cssText = VIEW_STYLE;
  view.srcObject = stream;
  const close = button(translate("common.closeCamera"), CLOSE_STYLE, "✕");
  const shutter = button(translate("common.takePicture"), SHUTTER_STYLE);
  page.append(view, close, shutter);
  document.body.append(page);
  try {
    // Before the first data has come, `videoWidth` is 0. The shutter gets its handler only after
    // this, so it can't take an empty picture.
    await view.play();
    // Keys reach the dialog only from a focused element inside it: without this, Escape would do
    // nothing at first.
    shutter.focus();
    return await new Promise<File | null>((resolve, reject) => {
      close.onclick = () => resolve(null);
      page.onkeydown = ({ key }) => key === "Escape" && resolve(null);
      shutter.onclick = () => void photograph(view).then(resolve, reject);
    });
  } finally {
    // Removing the video alone would leave the camera running.
    for (const track of stream.getTracks()) track.stop();
    page.remove();
  }
}
