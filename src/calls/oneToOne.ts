/** The voice or video call with one contact, as screens and notifications use it. */
export { toggleCamera } from "./oneToOne/cameras";
export { toggleMute } from "./oneToOne/controls";
export { type CallEndReason, endCall } from "./oneToOne/ending";
export { attachCallHandlers } from "./oneToOne/handlers";
export { acceptCall, callerMayRing, settleCall } from "./oneToOne/incoming";
export { noteCalleeOffline, startCall } from "./oneToOne/outgoing";
export { ring, ringOnPage } from "./oneToOne/ringing";
export { useUnheardCall } from "./reachRelay";
