import { fromB64, toB64Url } from "@/utils/encoding";
import { hkdfSHA256 } from "./primitives";

/** What a member of a public channel presents when posting to it. `channelId` is base64. */
export const deriveChannelDeliveryToken = (capability: Uint8Array, channelId: string): string =>
  toB64Url(hkdfSHA256(capability, fromB64(channelId), "corvane/CHANNEL_DELIVERY_TOKEN", 16));
