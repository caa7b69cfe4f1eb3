import { translate } from "@/runtime/services";
import { PickerDeniedError } from "./types";

/** Stands in for the camera app of a phone: a live picture over the page, with a shutter. */

const BACK_CAMERA = { facingMode: "environment", width: { ideal: 1920 }, height: { ideal: 1080 } };
const JPEG_QUALITY = 0.92;
const VIDEO_TYPES = ["video/mp4;codecs=avc1.42E01E,opus", "video/mp4", "video/webm"];

const STYLE = `
  position: fixed; inset: 0; z-index: 10000; background: #000; color: #fff;
  font: 16px system-ui, sans-serif;`;
const VIEW_STYLE = "position: absolute; width: 100%; height: 100%; object-fit: contain;";
const CLOSE_STYLE = `
  position: absolute; top: 16px; left: 16px; width: 48px; height: 48px; border: 0;
  border-radius: 24px; background: rgba(0,0,0,0.5); color: #fff; font-size: 22px;`;
const SHUTTER_STYLE = `
  position: absolute; bottom: 32px; left: calc(50% - 36px); width: 72px; height: 72px;
  border: 5px solid #fff; border-radius: 36px; background-clip: content-box; padding: 4px;`;

function button(label: string, style: string, text = ""): HTMLButtonElement {
  const made = document.createElement("button");
  made.type = "button";
  made.ariaLabel = label;
  made.style.cssText = style;
  made.textContent = text;
  return made;
}

async function openStream(hasSound: boolean): Promise<MediaStream> {
  try {
    return await navigator.mediaDevices.getUserMedia({ video: BACK_CAMERA, audio: hasSound });
  } catch (error) {
    if (error instanceof DOMException && error.name === "NotAllowedError") {
      throw new PickerDeniedError();
    }
    throw error;
  }
}

async function photograph(view: HTMLVideoElement): Promise<File> {
  const canvas = document.createElement("canvas");
  canvas.width = view.videoWidth;
  canvas.height = view.videoHeight;
  canvas.getContext("2d")?.drawImage(view, 0, 0);
  const blob = await new Promise<Blob | null>((resolve) =>
    canvas.toBlob(resolve, "image/jpeg", JPEG_QUALITY),
  );
  if (!blob) throw new Error("no picture from the camera");
  return new File([blob], "photo.jpg", { type: blob.type });
}

/** Until `stop` is called. */
function record(stream: MediaStream): { film: Promise<File>; stop: () => void } {
  const mimeType = VIDEO_TYPES.find((type) => MediaRecorder.isTypeSupported(type));
  const recorder = new MediaRecorder(stream, { mimeType });
  const parts: Blob[] = [];
  const film = new Promise<File>((resolve, reject) => {
    recorder.ondataavailable = ({ data }) => parts.push(data);
    recorder.onerror = () => reject(new Error("the camera has stopped"));
    recorder.onstop = () => {
      const [type = "video/mp4"] = recorder.mimeType.split(";");
      const name = type === "video/webm" ? "video.webm" : "video.mp4";
      resolve(new File(parts, name, { type }));
    };
  });
  recorder.start();
  return { film, stop: () => recorder.state !== "inactive" && recorder.stop() };
}

/** A photo, or with `maxS` a film of at most that length. Null when it is closed without one. */
export async function openCamera(maxS: number | null): Promise<File | null> {
  const stream = await openStream(maxS !== null);
  const page = document.createElement("div");
  page.role = "dialog";
  page.ariaLabel = translate("common.camera");
  page.style.cssText = STYLE;
  const view = Object.assign(document.createElement("video"), { muted: true, playsInline: true });
  view.style.cssText = VIEW_STYLE;
  view.srcObject = stream;
  const close = button(translate("common.closeCamera"), CLOSE_STYLE, "✕");
  const shutter = button(
    translate(maxS === null ? "common.takePicture" : "common.recordVideo"),
    SHUTTER_STYLE,
  );
  shutter.style.backgroundColor = maxS === null ? "#fff" : "#e5484d";
  page.append(view, close, shutter);
  document.body.append(page);
  try {
    await view.play();
    shutter.focus();
    return await new Promise<File | null>((resolve, reject) => {
      close.onclick = () => resolve(null);
      page.onkeydown = ({ key }) => key === "Escape" && resolve(null);
      shutter.onclick = () => {
        if (maxS === null) return void photograph(view).then(resolve, reject);
        const { film, stop } = record(stream);
        film.then(resolve, reject);
        shutter.ariaLabel = translate("voiceRecorder.stop");
        shutter.style.borderRadius = "16px";
        shutter.onclick = stop;
        setTimeout(stop, maxS * 1000);
      };
    });
  } finally {
    for (const track of stream.getTracks()) track.stop();
    page.remove();
  }
}
