import type { ReactNode, Ref } from "react";
import { ActivityIndicator, StyleSheet, View, type ViewInstance } from "react-native";
import { Picture } from "@/components/Picture";
import type { Frame } from "./place";
import type { StageState } from "./useStage";

interface StageProps {
  stage: StageState;
  /** Of what the recipient gets to see. */
  view?: Ref<ViewInstance>;
  /** What lies on the picture, and is sent with it. */
  drawing?: ReactNode;
  /** What only the user sees. */
  children?: ReactNode;
}

/** To Android a finger that starts within 30 points of a side, and goes inwards, means "back". */
const SIDE = 32;

/** Shows a picture whole, on black, in whatever room there is. */
export function Stage({ stage, view, drawing, children }: StageProps) {
  const { shown, incoming, place, onLayout } = stage;
  return (
    <View style={styles.around}>
      <View testID="stage" onLayout={onLayout} style={styles.stage}>
        <View ref={view} collapsable={false} style={styles.sent}>
          {place && shown ? <Shown key={shown.uri} uri={shown.uri} frame={place.frame} /> : null}
          {incoming ? <Shown key={incoming.uri} {...incoming} /> : null}
          {drawing}
        </View>
        {shown ? children : <ActivityIndicator color="#ffffff" style={styles.waiting} />}
      </View>
    </View>
  );
}

interface ShownProps {
  uri: string;
  /** None while it isn't to be seen yet. */
  frame?: Frame;
  onLoad?: () => void;
}

const Shown = ({ uri, frame, onLoad }: ShownProps) => (
  <Picture
    uri={uri}
    isSharp
    fadeDuration={0} // or it could be captured before it is there
    onLoad={onLoad}
    style={[
      styles.picture,
      frame ? { left: frame.x, top: frame.y, width: frame.w, height: frame.h } : styles.unseen,
    ]}
  />
);

const styles = StyleSheet.create({
  around: { flex: 1, paddingHorizontal: SIDE, backgroundColor: "#000000" },
  stage: { flex: 1, overflow: "hidden" },
  sent: {
    position: "absolute",
    inset: 0,
    overflow: "hidden",
    backgroundColor: "#000000",
  },
  waiting: { flex: 1 },
  picture: { position: "absolute" },
  unseen: { inset: 0, opacity: 0 },
});
