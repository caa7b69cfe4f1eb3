/*
 * Lets the user rotate, mirror, draw on and write on a photo, then gives the uri of the result to
 * `onDone`. The stage holds the picture as it is now and the place where it lies on the screen;
 * strokes and texts are kept here as lists and drawn over it. Rotating and mirroring go through
 * the stage and the shared `work`, and clear those lists. On finishing, the view is captured into
 * a new file, unless nothing was added.
 */
import { useEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, View, type ViewInstance } from "react-native";
import { GestureDetector } from "react-native-gesture-handler";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { AppText } from "@/components/AppText";
import { BackButton } from "@/components/BackButton";
import { Icon } from "@/components/Icon";
import { IconButton } from "@/components/IconButton";
import type { IconName } from "@/components/icons";
import { randomUuid } from "@/crypto/uuid";
import type { Picture, PictureStep } from "@/platform/pictures/types";
import type { ThemePalette } from "@/theme";
import { confirmCancel } from "../confirm";
import { ColourRow } from "../editor/ColourRow";
import { captureStage } from "../editor/captureStage";
import { changePicture } from "../editor/changePicture";
import { PenSurface } from "../editor/PenSurface";
import { type Point, textPlaceAt } from "../editor/place";
import { Stage } from "../editor/Stage";
import { Strokes } from "../editor/Strokes";
import { isDot, type PenStroke } from "../editor/strokes";
import { TextLabel, TextLayer, type TextOverlay, TextSpot } from "../editor/TextLabel";
import { useDrag } from "../editor/useDrag";
import type { usePictureWork } from "../editor/usePictureWork";
import { useStage } from "../editor/useStage";
import { Badge } from "./Badge";
import { TextDialog } from "./TextDialog";

/**
 * Shared by the pen and the texts. The first one is selected at the start.
 */
const COLOURS = [
  "#ffffff",
  "#000000",
  "#ff3b30",
  "#ff9500",
  "#ffcc00",
  "#34c759",
  "#00c7be",
  "#007aff",
  "#5856d6",
  "#af52de",
  "#ff2d55",
  "#a2845e",
] as const;
/**
 * The second one is selected at the start.
 */
const WIDTHS = [3, 6, 10, 16] as const;
/**
 * Divided by the stage's scale when a text is added: at a scale of 0.5 it is stored as 44, at 2 as
 * 11.
 */
const TEXT_SIZE = 22;

type Tool = "draw" | "text";

interface PhotoEditorProps {
  t: ThemePalette;
  photo: Picture;
  work: ReturnType<typeof usePictureWork>;
  onBack: () => void;
  /**
   * Gets the uri of the shown picture when nothing was drawn or written, else that of a newly
   * captured file.
   */
  onDone: (uri: string) => void;
}

/** A photo on which can be drawn and written. */
export function PhotoEditor({ t, photo, work, onBack, onDone }: PhotoEditorProps) {
  const { t: translate } = useTranslation();
  const { bottom } = useSafeAreaInsets();
  const stage = useStage();
  const view = useRef<ViewInstance>(null);
  // True from the pen's start to its end. A ref is enough, since only `done` reads it and nothing
  // on the screen depends on it.
  const isDrawing = useRef(false);
  // Null when no tool is chosen. Then the colours are hidden and the photo takes neither strokes
  // nor new texts.
  const [tool, setTool] = useState<Tool | null>(null);
  const [colour, setColour] = useState<string>(COLOURS[0]);
  const [width, setWidth] = useState<number>(WIDTHS[1]);
  // Strokes and texts are two separate lists, so the order between a stroke and a text isn't
  // recorded.
  const [strokes, setStrokes] = useState<readonly PenStroke[]>([]);
  const [texts, setTexts] = useState<readonly TextOverlay[]>([]);
  // Where the next text will go. It also opens the dialog, so setting it to null is what closes
  // that.
  const [touched, setTouched] = useState<Point | null>(null);
  // Either can be missing, for instance before the photo is on the stage, so the code below checks
  // them before use.
  const { shown, place } = stage;
  const isEmpty = strokes.length + texts.length === 0;

  // biome-ignore lint/correctness/useExhaustiveDependencies: once; another photo is another editor
  useEffect(() => void stage.show(photo.uri, photo), []);

  // The eraser button calls it directly, and `change` passes it on as `follow`, because strokes
  // and texts belong to the picture as it lay before the step.
  const clearAll = () => {
    setStrokes([]);
    setTexts([]);
  };
  // Takes the newest stroke while there is one, and the newest text after that, whatever order
  // they were added in.
  const undoLast = () =>
    strokes.length > 0 ? setStrokes(strokes.slice(0, -1)) : setTexts(texts.slice(0, -1));
  // `original` is the photo that the editor was opened with. What the stage shows may already be
  // the result of an earlier step.
  const change = (step: PictureStep) =>
    changePicture(stage, work, { step, quality: 0.9, original: photo.uri, follow: clearAll });
  const addText = (text: string) => {
    if (!place || !touched) return;
    const look = { color: colour, size: TEXT_SIZE / place.scale };
    // The touch is turned into a position by the current place. The id serves as the key in the
    // list and finds the text again when a long press removes it.
    setTexts([...texts, { id: randomUuid(), text, ...textPlaceAt(place, touched), ...look }]);
    // Closes the dialog. Without it the same spot would stay chosen.
    setTouched(null);
  };
  const done = () => {
    // A stroke joins the list only when the finger is lifted. Finishing in the middle of one would
    // lose it, so the press is ignored.
    if (!shown || isDrawing.current) return;
    work.run(async (isWanted) => {
      // Without strokes or texts the shown file is passed on as it is, which spares it another
      // round of compression. It may still be a rotated or mirrored one.
      if (isEmpty) return onDone(shown.uri);
      const to = work.newFile();
      await captureStage(view, { quality: 0.85, to });
      // Capturing takes time. If the work is no longer wanted by then, the owner isn't told.
      if (isWanted()) onDone(to);
    });
  };
  // Pressing the active tool again puts it away.
  const toggle = (next: Tool) => setTool(tool === next ? null : next);

  // The layers over the photo depend on their order: strokes lie lowest, then the surface of the
  // active tool, then the texts. While the pen is active the texts can't be touched, so a stroke
  // can pass over them. With the text tool or none, a long press on a text removes it.
  return (
    <View style={[styles.all, { backgroundColor: t.bg, paddingBottom: Math.max(bottom, 8) }]}>
      <View style={styles.top}>
        <BackButton t={t} onPress={() => confirmCancel(onBack)} />
        <View style={styles.row}>
          <IconButton
            t={t}
            icon="Rotate"
            label={translate("mediaEditor.rotate")}
            onPress={() => change({ rotate: 90 })}
          />
          <IconButton
            t={t}
            icon="Flip"
            label={translate("mediaEditor.mirror")}
            onPress={() => change({ mirror: true })}
          />
          <IconButton
            t={t}
            icon="Undo"
            label={translate("mediaEditor.undo")}
            disabled={isEmpty}
            onPress={undoLast}
          />
        </View>
        <Pressable
          role="button"
          disabled={!shown}
          onPress={done}
          style={[styles.done, !shown && styles.disabled]}
        >
          <AppText t={t} kind="label" color={t.accent}>
            {translate("common.done")}
          </AppText>
        </Pressable>
      </View>
      <Stage
        stage={stage}
        view={view}
        drawing={
          place ? (
            <>
              <Strokes place={place} strokes={strokes} />
              {tool === "draw" ? (
                <PenSurface
                  place={place}
                  pen={{ color: colour, width }}
                  onStart={() => {
                    // Set before the first point is kept anywhere else, so `done` knows of a
                    // stroke that isn't in the list yet.
                    isDrawing.current = true;
                  }}
                  onEnd={(stroke) => {
                    isDrawing.current = false;
                    // A mere tap leaves no stroke. The update builds on the latest list, since
                    // this handler may stem from an earlier render.
                    if (!isDot(stroke.d)) setStrokes((all) => [...all, stroke]);
                  }}
                />
              ) : null}
              {tool === "text" ? <TextSurface onTouch={setTouched} /> : null}
              <TextLayer place={place} isTouchable={tool !== "draw"}>
                {texts.map((overlay) => (
                  <TextSpot key={overlay.id} overlay={overlay}>
                    <Pressable
                      onLongPress={() => setTexts(texts.filter(({ id }) => id !== overlay.id))}
                    >
                      <TextLabel overlay={overlay} />
                    </Pressable>
                  </TextSpot>
                ))}
              </TextLayer>
            </>
          ) : null
        }
      >
        <Badge t={t} />
      </Stage>
      {tool ? <ColourRow t={t} colours={COLOURS} selected={colour} onSelect={setColour} /> : null}
      {tool === "draw" ? (
        <WidthRow t={t} selected={width} colour={colour} onSelect={setWidth} />
      ) : null}
      <View style={styles.tools}>
        <ToolBtn
          t={t}
          icon="Pencil"
          label={translate("viewOnce.toolDraw")}
          isActive={tool === "draw"}
          onPress={() => toggle("draw")}
        />
        <ToolBtn
          t={t}
          icon="Text"
          label={translate("viewOnce.toolText")}
          isActive={tool === "text"}
          onPress={() => toggle("text")}
        />
        <ToolBtn t={t} icon="Eraser" label={translate("viewOnce.toolErase")} onPress={clearAll} />
      </View>
      <TextDialog
        t={t}
        visible={touched !== null}
        colour={colour}
        onCancel={() => setTouched(null)}
        onAdd={addText}
      />
    </View>
  );
}

/** Tells where a finger was put down, once it is lifted: a dialog that opens under it would feel it. */
function TextSurface({ onTouch }: { onTouch: (at: Point) => void }) {
  // Kept in a ref because it has to last from one gesture callback to the next and shows nothing
  // on the screen.
  const touched = useRef<Point | null>(null);
  const gesture = useDrag({
    onStart: (at) => {
      touched.current = at;
    },
    // Moves are ignored: the text goes where the finger came down, even if it slid before it was
    // lifted.
    onMove: () => {},
    // Reports nothing if no start was seen. The old point needn't be cleared, as the next start
    // replaces it.
    onEnd: () => touched.current && onTouch(touched.current),
  });
  return (
    <GestureDetector gesture={gesture}>
      <View testID="text-surface" style={StyleSheet.absoluteFill} />
    </GestureDetector>
  );
}

interface WidthRowProps {
  t: ThemePalette;
  selected: number;
  /**
   * The current pen colour. It fills the selected dot; the others stay grey.
   */
  colour: string;
  onSelect: (width: number) => void;
}

/**
 * Offers the pen widths as a group of radio buttons, with the selected width in figures at the
 * end.
 */
function WidthRow({ t, selected, colour, onSelect }: WidthRowProps) {
  return (
    <View role="radiogroup" style={styles.widths}>
      {WIDTHS.map((width) => {
        const isSelected = width === selected;
        // Drawn 4 larger than the pen, so that the thinnest one is still easy to see: 3 gives a
        // dot of 7, and 16 one of 20.
        const side = width + 4;
        // A radius of half the side makes the square a circle.
        const dot = { width: side, height: side, borderRadius: side / 2 };
        return (
          <Pressable
            key={width}
            role="radio"
            aria-label={`${width}px`}
            aria-checked={isSelected}
            onPress={() => onSelect(width)}
            style={styles.width}
          >
            <View
              style={[
                dot,
                styles.dot,
                { borderColor: t.textDim, backgroundColor: isSelected ? colour : t.surface3 },
              ]}
            />
          </Pressable>
        );
      })}
      <AppText t={t} kind="mono" color={t.textDim}>
        {`${selected}px`}
      </AppText>
    </View>
  );
}

interface ToolBtnProps {
  t: ThemePalette;
  icon: IconName;
  label: string;
  /**
   * Left out for the eraser, which acts at once and doesn't stay chosen. `aria-pressed` is then
   * undefined, so it isn't presented as a toggle.
   */
  isActive?: boolean;
  onPress: () => void;
}

function ToolBtn({ t, icon, label, isActive, onPress }: ToolBtnProps) {
  // Has to switch together with the background below, or the label would lose its contrast.
  const ink = isActive ? t.accentInk : t.text;
  return (
    <Pressable
      role="button"
      aria-pressed={isActive}
      onPress={onPress}
      style={[
        styles.tool,
        { borderRadius: t.radius, backgroundColor: isActive ? t.accent : t.surface2 },
      ]}
    >
      <Icon name={icon} size={18} color={ink} />
      <AppText t={t} kind="label" color={ink}>
        {label}
      </AppText>
    </Pressable>
  );
}

/**
 * `width` gives each dot a cell of the same 52 by 48, so the dots are evenly spaced and small ones
 * are as easy to hit as large ones. `disabled` only dims the button; the press is blocked by its
 * own prop.
 */
const styles = StyleSheet.create({
  all: { flex: 1 },
  top: { flexDirection: "row", alignItems: "center", justifyContent: "space-between", padding: 4 },
  row: { flexDirection: "row" },
  done: { minWidth: 64, minHeight: 48, alignItems: "center", justifyContent: "center" },
  disabled: { opacity: 0.5 },
  widths: { flexDirection: "row", alignItems: "center", justifyContent: "center" },
  width: { width: 52, height: 48, alignItems: "center", justifyContent: "center" },
  dot: { borderWidth: 1 },
  tools: { flexDirection: "row", gap: 8, paddingHorizontal: 12, paddingTop: 8 },
  tool: {
    flex: 1,
    minHeight: 48,
    flexDirection: "row",
    alignItems: "center",
    justifyContent: "center",
    gap: 8,
  },
});
