/*
 * Shows a stream in the native video view, which takes a URL and not the stream itself.
 */
import { loadWebRtc } from "./index.native";
import type { StreamView as Contract } from "./types";

export const StreamView: Contract = ({ stream, isMirrored = false, isInFront = false, style }) => {
  const { RTCView } = loadWebRtc();
  // Taken off its stream, the method has to be called with it again.
  const { toURL } = stream as unknown as { toURL(): string };
  return (
    <RTCView
      streamURL={toURL.call(stream)}
      objectFit="cover"
      mirror={isMirrored}
      zOrder={isInFront ? 1 : 0}
      style={style}
    />
  );
};
