/*
 * Shows the texts that lie on a picture, and lets one of them be written in place while any can be
 * dragged. The texts and `editedId` belong to the caller, and each change goes back to it with the
 * id of its text. A tap on a label swaps it for an input above an unseen copy that gives the size.
 * A press beside the text, the loss of focus and the closing of the keyboard all end the writing
 * through `onEdit(null)`.
 */
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import {
  Keyboard,
  type LayoutChangeEvent,
  Pressable,
  StyleSheet,
  Text,
  TextInput,
  View,
} from "react-native";
import { GestureDetector } from "react-native-gesture-handler";
import { type Place, type Point, rightEdgeOf } from "./place";
import { TextLabel, TextLayer, type TextOverlay, TextSpot, textLook } from "./TextLabel";
import { useDrag } from "./useDrag";

/** Less is a tap. */
const DRAG_DISTANCE = 6;

interface EditableTextsProps {
  place: Place;
  texts: readonly TextOverlay[];
  /** The one that is being written. */
  editedId: string | null;
  onEdit: (id: string | null) => void;
  onChange: (id: string, change: Partial<TextOverlay>) => void;
  /**
   * Called at each layout, with the width in the same units as the text's `x`.
   */
  onMeasure: (id: string, width: number) => void;
}

/** Texts that are written where they stand, and dragged to where they belong. */
export function EditableTexts({ place, texts, editedId, ...rest }: EditableTextsProps) {
  // The area that ends the writing comes before the texts, so it lies beneath them. It exists only
  // while something is being written.
  return (
    <>
      {editedId ? (
        <Pressable
          testID="beside-text"
          accessible={false}
          onPress={() => rest.onEdit(null)}
          style={StyleSheet.absoluteFill}
        />
      ) : null}
      <TextLayer place={place}>
        {texts.map((overlay) => (
          <EditableText
            key={overlay.id}
            overlay={overlay}
            place={place}
            isEdited={overlay.id === editedId}
            {...rest}
          />
        ))}
      </TextLayer>
    </>
  );
}

interface EditableTextProps extends Pick<EditableTextsProps, "onEdit" | "onChange" | "onMeasure"> {
  overlay: TextOverlay;
  place: Place;
  isEdited: boolean;
}

function EditableText({ overlay, place, isEdited, ...on }: EditableTextProps) {
  const { scale } = place;
  const { t: translate } = useTranslation();
  const { id, text, x, y } = overlay;
  const { onEdit, onChange, onMeasure } = on;
  // Where the text stood when the drag began, since the way is counted from there.
  const start = useRef<Point>({ x, y });
  const drag = useDrag(
    {
      onStart: () => {
        start.current = { x, y };
      },
      // The way is measured on the screen, but the position in units of the unscaled picture. At a
      // scale of 0.5, a way of 30 moves a text from 100 to 160; undivided, the text would not keep
      // up with the finger.
      onMove: (way) =>
        onChange(id, { x: start.current.x + way.x / scale, y: start.current.y + way.y / scale }),
    },
    DRAG_DISTANCE,
  );
  const measure = ({ nativeEvent }: LayoutChangeEvent) => {
    const { width } = nativeEvent.layout;
    onMeasure(id, width);
    // How far the text reaches past the right edge. With x 200, a width of 150 and the edge at 300
    // it is 50, so x becomes 150. A text that isn't being written may stand beyond the edge, where
    // it was dragged.
    const beyond = x + width - rightEdgeOf(place);
    if (isEdited && beyond > 0) onChange(id, { x: x - beyond }); // what is being written stays in view
  };
  // The unseen copy has the look of the input and holds the placeholder while the text is empty.
  // The zero-width space at its end gives a last line that is still empty its height.
  return (
    <TextSpot overlay={overlay}>
      <GestureDetector gesture={drag}>
        {isEdited ? (
          <View onLayout={measure} style={styles.edited}>
            <Text aria-hidden style={[textLook(overlay), styles.unseen]}>
              {`${text || translate("mediaEditor.textPlaceholder")}\u200b`}
            </Text>
            <Writing overlay={overlay} onChange={onChange} onEnd={() => onEdit(null)} />
          </View>
        ) : (
          <Pressable onLayout={measure} onPress={() => onEdit(id)}>
            <TextLabel overlay={overlay} />
          </Pressable>
        )}
      </GestureDetector>
    </TextSpot>
  );
}

interface WritingProps extends Pick<EditableTextsProps, "onChange"> {
  overlay: TextOverlay;
  onEnd: () => void;
}

function Writing({ overlay, onChange, onEnd }: WritingProps) {
  const { id, text } = overlay;
  const { t: translate } = useTranslation();
  const placeholder = translate("mediaEditor.textPlaceholder");
  // Lets the listener be added just once and still call the latest `onEnd`.
  const end = useEffectEvent(onEnd);
  useEffect(() => {
    const closing = Keyboard.addListener("keyboardDidHide", () => end()); // a field keeps the focus
    return () => closing.remove();
  }, []);
  // It begins at the end of the text, and goes wherever the user wants.
  const [selection, setSelection] = useState<{ start: number; end: number } | undefined>({
    start: text.length,
    end: text.length,
  });
  // The set selection is given up at the first change. If it stayed, the cursor would be held at
  // the place where the text once ended.
  return (
    <TextInput
      autoFocus
      multiline
      aria-label={placeholder}
      placeholder={placeholder}
      placeholderTextColor="rgba(255,255,255,0.6)"
      value={text}
      selection={selection}
      onSelectionChange={() => setSelection(undefined)}
      onChangeText={(written) => onChange(id, { text: written })}
      onBlur={onEnd}
      style={[textLook(overlay), styles.input]}
    />
  );
}

/**
 * The input fills the box that the unseen copy opens, and has no padding so that its lines can
 * break at the same places. `minWidth` leaves a short text room to be pressed and written.
 */
const styles = StyleSheet.create({
  edited: { minWidth: 120 },
  /** Gives the field its size. */
  unseen: { opacity: 0 },
  input: {
    position: "absolute",
    inset: 0,
    padding: 0,
    textAlignVertical: "top",
    outlineStyle: "solid",
    outlineWidth: 0,
  },
});
