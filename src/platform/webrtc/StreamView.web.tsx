/*
 * Plays a stream in a video element that fills a clipped frame. It is muted, as browsers hold back
 * autoplay with sound.
 */
import { useEffect, useRef } from "react";
import { StyleSheet, View } from "react-native";
import type { StreamView as Contract } from "./types";

export const StreamView: Contract = ({ stream, isMirrored = false, style }) => {
  const video = useRef<HTMLVideoElement>(null);
  // `srcObject` is no attribute that could be given in the markup, so it is set once the element
  // exists, and again for another stream.
  useEffect(() => {
    if (video.current) video.current.srcObject = stream as unknown as MediaStream;
  }, [stream]);
  return (
    <View style={[styles.frame, style]}>
      <video
        ref={video}
        autoPlay
        muted
        playsInline
        style={{
          width: "100%",
          height: "100%",
          objectFit: "cover",
          transform: isMirrored ? "scaleX(-1)" : undefined,
        }}
      />
    </View>
  );
};

const styles = StyleSheet.create({ frame: { overflow: "hidden" } });
