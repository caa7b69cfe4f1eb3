/*
 * Shows a full-screen editor in which a picture is cropped, turned, mirrored, drawn on and
 * captioned, and then written out as a JPEG for onSend. The stage holds the picture on show and
 * where it lies, the drawing holds strokes and texts, and work runs the slow jobs and tells the
 * bars when it is busy. A change of the picture comes with a matching change of the drawing, so
 * that marks don't stay behind on a picture they no longer fit. Sending captures the stage only if
 * something was drawn, then scales the result into a new file.
 */
import { useEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { StyleSheet, View, type ViewInstance } from "react-native";
import { GestureHandlerRootView } from "react-native-gesture-handler";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { AboveKeyboard } from "@/components/AboveKeyboard";
import { Modal } from "@/components/Modal";
import { roomBelow } from "@/components/metrics";
import { NewButtons } from "@/components/NewButtons";
import { themedAlert } from "@/components/themedAlert";
import { useMounted } from "@/components/useMounted";
import { useWindowAnimation } from "@/components/useWindowAnimation";
import { useWriting } from "@/components/useWriting";
import { files } from "@/platform/files";
import { pictures } from "@/platform/pictures";
import type { PictureStep } from "@/platform/pictures/types";
import type { ThemePalette } from "@/theme";
import { confirmCancel } from "./confirm";
import { ColourRow } from "./editor/ColourRow";
import { CropOverlay } from "./editor/CropOverlay";
import { captureStage } from "./editor/captureStage";
import { changePicture } from "./editor/changePicture";
import { cropPixels, firstCropBox, moveCropBox } from "./editor/cropBox";
import { EditableTexts } from "./editor/EditableTexts";
import { CaptionBar, CropBar, Tools } from "./editor/EditorBars";
import { PenSurface } from "./editor/PenSurface";
import { type Frame, getImageDisplayFrame } from "./editor/place";
import { Stage } from "./editor/Stage";
import { Strokes } from "./editor/Strokes";
import { useDrawing } from "./editor/useDrawing";
import { usePictureWork } from "./editor/usePictureWork";
import { useStage } from "./editor/useStage";

const PEN_COLOURS = [
  "#ffffff",
  "#000000",
  "#ff3b30",
  "#34c759",
  "#0a84ff",
  "#ffd60a",
  "#ff2d55",
] as const;
const PEN_WIDTH = 5;
/**
 * Applied to each picture on sending, whether or not anything was drawn on it.
 */
const SENT_WIDTH = 1080;

export interface EditedImage {
  /** A JPEG file that belongs to the caller. */
  uri: string;
  /**
   * Trimmed at both ends, so it may be empty.
   */
  caption: string;
  /**
   * The switch starts at false. Where allowViewOnce is false, the caption bar gets null in place
   * of its state.
   */
  isViewOnce: boolean;
}

interface MediaEditorModalProps {
  t: ThemePalette;
  visible: boolean;
  /** A local file. It stays as it is. */
  imageUri: string;
  /** Also ends a send that is under way. */
  onCancel: () => void;
  /**
   * Not called if the work was stopped before the file was ready; that file is then removed here.
   */
  onSend: (image: EditedImage) => void;
  captionPlaceholder?: string;
  allowViewOnce?: boolean;
}

/** What a picked picture passes through before it is sent. Each opening starts afresh. */
export const MediaEditorModal = ({ visible, ...props }: MediaEditorModalProps) =>
  visible ? <Editor key={props.imageUri} {...props} /> : null;

/** A part of the picture, and where that lay when it was chosen. */
interface Crop {
  /**
   * Means something only against the frame below, so the two are set together. When the stage is
   * laid out anew, moveCropBox carries the box over from that frame to the current one.
   */
  box: Frame;
  frame: Frame;
}

/**
 * Mounted only while visible and keyed by imageUri, so closing the modal or passing another
 * picture drops all the state below. Nothing here resets it by hand.
 */
function Editor({
  t,
  imageUri,
  onCancel,
  onSend,
  captionPlaceholder,
  allowViewOnce = false,
}: Omit<MediaEditorModalProps, "visible">) {
  const { t: translate } = useTranslation();
  const animationType = useWindowAnimation("slide", true);
  const { top, bottom } = useSafeAreaInsets();
  const work = usePictureWork(() => themedAlert(translate("attachSheet.errorProcessImage")));
  const stage = useStage();
  const drawing = useDrawing();
  const view = useRef<ViewInstance>(null);
  // A ref, since send has to know at the moment of the tap whether a stroke is under way, and
  // nothing on screen depends on it.
  const isDrawing = useRef(false);
  const [penColour, setPenColour] = useState<string>(PEN_COLOURS[2]);
  const [crop, setCrop] = useState<Crop | null>(null);
  const caption = useWriting();
  const [isViewOnce, setViewOnce] = useState(false);
  const { shown, place } = stage;

  // The size is passed on without being awaited, whereas startOver passes one it has awaited, so
  // stage.show has to take both.
  const open = () => work.run(() => stage.show(imageUri, pictures.size(imageUri)));
  // biome-ignore lint/correctness/useExhaustiveDependencies: once; another picture is another editor
  useEffect(open, []);

  // The work is stopped before onCancel, so that a send still under way finds itself unwanted and
  // removes its file instead of calling onSend for an editor that was left.
  const cancel = () => {
    work.stop();
    onCancel();
  };

  const mounted = useMounted();
  // Does nothing until the first send, which puts in a function that stops that very run.
  const stopSending = useRef(() => {});
  // With a crop open, back closes just the crop. Otherwise it asks first, but the send has been
  // stopped by then, so whoever decides to stay has to press send again.
  const goBack = () => {
    if (crop) return setCrop(null);
    stopSending.current(); // or the picture leaves while the question is read
    // The answer can come after the editor has gone; mounted keeps a late one from calling
    // onCancel.
    confirmCancel(() => mounted.current && cancel());
  };

  // The follow callback says what becomes of the drawing: a turn or a crop clears it, a mirroring
  // mirrors it too. Quality 1 keeps the loss small when several steps are applied one after
  // another; the strong compression comes once, in send.
  const change = (step: PictureStep, follow: () => void) =>
    changePicture(stage, work, { step, quality: 1, original: imageUri, follow });
  const cropAll = (frame: Frame) => setCrop({ box: firstCropBox(frame), frame });
  // Opening needs a place, because the box is given in its frame, and no running work, because
  // that may change the picture under the box.
  const toggleCrop = () => {
    if (crop) setCrop(null);
    else if (place && !work.isBusy) cropAll(place.frame);
  };
  const applyCrop = () => {
    if (!crop || !shown) return;
    // The box goes together with the frame it was chosen in, not the current one, as only that
    // pair tells which part of the shown picture is meant.
    change({ crop: cropPixels(crop.box, crop.frame, shown) }, () => {
      drawing.clear();
      setCrop(null);
    });
  };
  const startOver = () =>
    work.run(async () => {
      // Awaited here because the crop frame further down is worked out from it as well.
      const size = await pictures.size(imageUri);
      await stage.show(imageUri, size);
      // Comes after show, so that the drawing is kept if the original can't be shown.
      drawing.clear();
      // The place known to this closure still belongs to the picture shown before, so the frame is
      // computed from the original's size and that of the stage. Without a stage size no new crop
      // is opened.
      if (stage.size) cropAll(getImageDisplayFrame(size, stage.size));
    });

  const send = () => {
    // A stroke is added only when the finger lifts, so one still being drawn would be missing from
    // the sent picture.
    if (!shown || isDrawing.current) return;
    // Text editing ends before the stage is captured, since the capture takes the stage as it
    // stands.
    drawing.editText(null);
    work.run(async (isWanted) => {
      // Checks isWanted first, so that going back after this run is over doesn't stop other work
      // begun since.
      stopSending.current = () => isWanted() && work.stop();
      let source = shown.uri;
      // With nothing drawn, the shown file is the source itself, which saves a capture and its
      // loss at quality 0.9.
      if (!drawing.isEmpty) {
        source = work.newFile();
        await captureStage(view, { quality: 0.9, to: source });
      }
      // Named by the clock and not taken from work.newFile, because this file passes to the caller
      // while the others are only steps on the way.
      const to = `${files.cacheDirectory}edited_${Date.now()}.jpg`;
      const steps = [{ resizeToWidth: SENT_WIDTH }];
      const { uri } = await pictures.edit(source, steps, { quality: 0.7, to });
      // The caption is read now, so words typed while the picture was being made still count, but
      // isViewOnce is what it was when send was pressed.
      if (isWanted()) onSend({ uri, caption: caption.current().trim(), isViewOnce });
      else await files.remove(uri);
    });
  };

  const { mode, strokes, texts } = drawing;
  // Cropping hides the pen without touching mode, so the pen is back when a crop is cancelled.
  const isPen = mode === "draw" && !crop;
  return (
    <Modal
      visible
      animationType={animationType}
      statusBarTranslucent
      navigationBarTranslucent
      onRequestClose={goBack}
    >
      <GestureHandlerRootView style={[styles.all, { paddingTop: top }]}>
        <AboveKeyboard style={styles.column}>
          <Tools
            t={t}
            mode={mode}
            isCropping={crop !== null}
            isBusy={work.isBusy}
            canUndo={strokes.length > 0}
            onCancel={cancel}
            onCrop={toggleCrop}
            onRotate={() => change({ rotate: 90 }, drawing.clear)}
            onMirror={() => change({ mirror: true }, drawing.mirror)}
            onPen={() => drawing.setMode(mode === "draw" ? "view" : "draw")}
            onText={() => place && drawing.addText(place)}
            onUndo={drawing.undo}
          />
          {isPen ? (
            <ColourRow t={t} colours={PEN_COLOURS} selected={penColour} onSelect={setPenColour} />
          ) : null}
          <View style={[styles.column, work.isBusy && styles.untouchable]}>
            <Stage
              stage={stage}
              view={view}
              drawing={
                place ? (
                  <>
                    <EditableTexts
                      place={place}
                      texts={texts}
                      editedId={drawing.editedId}
                      onEdit={drawing.editText}
                      onChange={drawing.changeText}
                      onMeasure={drawing.measureText}
                    />
                    <Strokes place={place} strokes={strokes} />
                    {isPen ? (
                      <PenSurface
                        place={place}
                        pen={{ color: penColour, width: PEN_WIDTH }}
                        onStart={() => {
                          // Makes send ignore taps until onEnd.
                          isDrawing.current = true;
                        }}
                        onEnd={(stroke) => {
                          isDrawing.current = false;
                          drawing.addStroke(stroke);
                        }}
                      />
                    ) : null}
                  </>
                ) : null
              }
            >
              {place && crop ? (
                <CropOverlay
                  place={place}
                  box={moveCropBox(crop.box, crop.frame, place.frame)}
                  onChange={(box) => setCrop({ box, frame: place.frame })}
                />
              ) : null}
            </Stage>
          </View>
          <NewButtons key={crop ? "crop" : "caption"} style={{ paddingBottom: roomBelow(bottom) }}>
            {crop ? (
              <CropBar
                t={t}
                isBusy={work.isBusy}
                onCancel={() => setCrop(null)}
                onReset={startOver}
                onApply={applyCrop}
              />
            ) : (
              <CaptionBar
                t={t}
                caption={caption.field}
                placeholder={captionPlaceholder ?? translate("chat.addCaption")}
                isViewOnce={allowViewOnce ? isViewOnce : null}
                onViewOnce={() => setViewOnce(!isViewOnce)}
                isBusy={work.isBusy}
                onSend={send}
              />
            )}
          </NewButtons>
        </AboveKeyboard>
      </GestureHandlerRootView>
    </Modal>
  );
}

/**
 * The style untouchable lies on the stage while work is busy, so nobody draws on a picture that is
 * about to be replaced.
 */
const styles = StyleSheet.create({
  all: { flex: 1, backgroundColor: "#000000" },
  column: { flex: 1 },
  untouchable: { pointerEvents: "none" },
});
