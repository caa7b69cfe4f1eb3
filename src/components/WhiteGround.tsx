/*
 * Takes sheets from a shared store and mounts each as an invisible view with a white background.
 * When its picture has loaded, the sheet captures the view into the file `to` and hands the
 * promise of that to `onEnd`. With no sheets waiting, nothing is mounted.
 */
import { useRef } from "react";
import { PixelRatio, StyleSheet, View, type ViewInstance } from "react-native";
import { viewCapture } from "@/platform/viewCapture";
import { Picture } from "./Picture";
import { useWhiteSheets, type WhiteSheet } from "./whiteSheets";

const nextFrame = () => new Promise((resolve) => requestAnimationFrame(resolve));

/** Draws transparent pictures on white for the picture editor. The app has exactly one. */
export function WhiteGround() {
  const sheets = useWhiteSheets((s) => s.sheets);
  if (sheets.length === 0) return null;
  return (
    <View aria-hidden style={styles.unseen}>
      {sheets.map((sheet) => (
        <Sheet key={sheet.to} sheet={sheet} />
      ))}
    </View>
  );
}

function Sheet({ sheet }: { sheet: WhiteSheet }) {
  const { uri, width, height, quality, to, onEnd } = sheet;
  const view = useRef<ViewInstance>(null);
  // Sizes are in pixels, styles in layout units. At a ratio of 3, a picture 300 pixels wide gets a
  // view of 100 units, which covers 300 pixels of the screen again.
  const pixel = 1 / PixelRatio.get();
  // `onEnd` gets the promise at once, not the finished file, so a failure here, such as a view
  // that has gone, reaches the receiver as a rejection.
  const capture = async () => {
    await nextFrame(); // what has just loaded is drawn in the first, and there in the second
    await nextFrame();
    if (!view.current) throw new Error("the picture is no longer on screen");
    await viewCapture.capture(view.current, { quality, to });
  };
  return (
    <View
      ref={view}
      collapsable={false}
      style={[styles.sheet, { width: width * pixel, height: height * pixel }]}
    >
      <Picture
        uri={uri}
        fadeDuration={0}
        onLoad={() => onEnd(capture())}
        style={StyleSheet.absoluteFill}
      />
    </View>
  );
}

const styles = StyleSheet.create({
  unseen: {
    position: "absolute",
    width: 0,
    height: 0,
    overflow: "hidden",
    opacity: 0,
    pointerEvents: "none",
  },
  sheet: { position: "absolute", left: 0, top: 0, backgroundColor: "#ffffff" },
});
