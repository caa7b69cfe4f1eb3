/*
 * Keeps the camera of a video call in step with the user, the app and the device, and tells the
 * other phone whether there is a picture. The call store's cameraOff is what joins the parts:
 * toggleCamera and a lost camera change it, and the subscription in followCameras sends the news
 * over a data channel.
 */
import { appState } from "@/platform/appState";
import { webrtc } from "@/platform/webrtc";
import type { CallPeer, CallTrack } from "@/platform/webrtc/types";
import { showAlert, translate } from "@/runtime/services";
import { useCall } from "@/store/call";
import { closeStream, openMedia, replaceCamera } from "@/webrtc/callPeer";
import { isCurrentCall } from "./current";

/** A camera that is off sends black pictures all the same: each phone tells the other beside them. */

const CHANNEL = { negotiated: true, id: 0 } as const;

/** Before the peer's offer or answer. */
export function followCameras(callId: string, { pc, localStream }: CallPeer): void {
  // Negotiated with a fixed id: both phones create the same channel themselves, and neither waits
  // for the other to announce it.
  const channel = pc.createDataChannel("camera", CHANNEL);
  const tell = () => {
    // While the app is away the last picture would stand still.
    const isOff = useCall.getState().cameraOff || appState.current() !== "active";
    // Sending on a channel that isn't open throws. What is missed before is made up for by the
    // "open" listener.
    if (channel.readyState === "open") channel.send(isOff ? "off" : "on");
  };
  channel.addEventListener("open", tell);
  channel.addEventListener("message", ({ data }) => {
    if (isCurrentCall(callId)) useCall.getState().setRemoteCameraOff(data === "off");
  });
  const stopWatching = appState.onChange((status) => {
    if (status === "active") webrtc.restartCamera(localStream);
    tell();
  });
  // Also the clean-up: the first store change after the call has ended, or another has begun,
  // removes both watchers.
  const stopFollowing = useCall.subscribe(({ cameraOff }, before) => {
    if (!isCurrentCall(callId)) {
      stopFollowing();
      stopWatching();
    } else if (cameraOff !== before.cameraOff) tell();
  });
  for (const camera of localStream.getVideoTracks()) noticeLoss(callId, camera);
}

function noticeLoss(callId: string, camera: CallTrack): void {
  // Comes when the device is lost, not when the app itself stops the track.
  camera.addEventListener("ended", () => {
    if (isCurrentCall(callId)) useCall.getState().setCameraOff(true);
  });
}

/** For one that was unplugged, or that another app has taken. */
async function reopenCamera(callId: string, peer: CallPeer): Promise<void> {
  const stream = await openMedia("camera");
  // The user may have hung up while the camera opened, and it would stay on.
  if (!isCurrentCall(callId)) return closeStream(stream);
  for (const camera of stream.getVideoTracks()) {
    replaceCamera(peer, camera);
    noticeLoss(callId, camera);
  }
  useCall.getState().setCameraOff(false);
}

export function toggleCamera(): void {
  const { callId, activePeer, cameraOff, setCameraOff } = useCall.getState();
  if (!callId || !activePeer) return;
  const cameras = activePeer.localStream.getVideoTracks();
  // An ended track never gives pictures again, so enabling it is no use: a new one is needed.
  if (cameraOff && cameras.some(({ readyState }) => readyState === "ended")) {
    const tell = () => showAlert(translate("call.noCameraTitle"), translate("call.noCameraDesc"));
    reopenCamera(callId, activePeer).catch(tell);
    return;
  }
  // cameraOff is still the old value here: if it is true, the tracks become enabled.
  for (const camera of cameras) camera.enabled = cameraOff;
  setCameraOff(!cameraOff);
}
