import { isGenericHost } from "@/platform/host";

/** The app runs inside a general-purpose client, without its own native modules. */
export const IS_DEV_CLIENT: boolean = isGenericHost;
/** Calls are possible. */
export const WEBRTC_AVAILABLE = !IS_DEV_CLIENT;
