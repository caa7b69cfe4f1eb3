/** The voice call of a group, as screens and notifications use it. */
export { declineGroupCall, toggleGroupCallMute } from "./group/controls";
export { hangupGroupCall } from "./group/ending";
export { attachGroupCallHandlers } from "./group/handlers";
export {
  acceptGroupCall,
  joinGroupCall,
  joinRunningGroupCall,
  MAX_OTHERS,
  startGroupCall,
} from "./group/joining";
