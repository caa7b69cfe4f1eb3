/** The voice call of a group, as screens and notifications use it. */
export { declineGroupCall, toggleGroupCallMute } from "./group/controls";
export { hangupGroupCall } from "./group/ending";
export { attachGroupCallHandlers } from "./group/handlers";
export { acceptGroupCall, joinGroupCall, startGroupCall } from "./group/joining";
export { MAX_OTHERS } from "./group/links";
export {
  forgetWantedCall,
  joinWantedCall,
  useWantedCall,
  wantGroupCall,
} from "./group/wanted";
