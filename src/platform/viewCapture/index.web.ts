/*
 * Paints a view onto a canvas and writes that as a JPEG. It waits for the images, fills the
 * ground, then walks the view's nodes in document order and draws images, SVG paths and texts
 * where the page has them. Places are given in the page's units, and one transform turns them into
 * canvas pixels. Other elements add nothing of their own, so their backgrounds and borders are
 * missing from the picture.
 */
import { guarded } from "../faults";
import { files } from "../files";
import type { ViewCapture } from "./types";

/**
 * Browsers offer no picture of a page, so the view's pictures, lines and texts are drawn once more,
 * each where the page shows it.
 */
const WIDTH = 1080;

interface Canvas {
  pen: CanvasRenderingContext2D;
  /** The view's corner on the page, and pixels for each of its units. */
  left: number;
  top: number;
  scale: number;
}

function canvasFor(view: HTMLElement): Canvas {
  const { left, top, width, height } = view.getBoundingClientRect();
  const canvas = document.createElement("canvas");
  // A view 360 units wide gets a scale of 3, and a height of 500 becomes 1500 pixels.
  const scale = WIDTH / width;
  canvas.width = WIDTH;
  canvas.height = Math.round(height * scale);
  const pen = canvas.getContext("2d");
  // A view that isn't laid out has no height, and fails here instead of giving an empty picture.
  if (!pen || !(height > 0)) throw new Error("nothing to draw on");
  pen.imageSmoothingQuality = "high";
  pen.fillStyle = getComputedStyle(view).backgroundColor;
  pen.fillRect(0, 0, canvas.width, canvas.height);
  return { pen, left, top, scale };
}

/** Draws in the page's units. */
function toPage({ pen, left, top, scale }: Canvas): void {
  // Replaces the former transform, so nothing a line has added is left over. With `left` 20 and
  // `scale` 3, a point at 30 on the page lands at pixel 30.
  pen.setTransform(scale, 0, 0, scale, -left * scale, -top * scale);
}

function drawPicture(canvas: Canvas, image: HTMLImageElement): void {
  const { left, top, width, height } = image.getBoundingClientRect();
  toPage(canvas);
  canvas.pen.drawImage(image, left, top, width, height);
}

function drawLine(canvas: Canvas, line: SVGPathElement): void {
  const { pen } = canvas;
  const place = line.getScreenCTM();
  if (!place) return;
  toPage(canvas);
  // Comes on top of the page's transform: the path's own units are turned into the page's, and
  // those into pixels.
  pen.transform(place.a, place.b, place.c, place.d, place.e, place.f);
  const { stroke, strokeWidth } = getComputedStyle(line);
  pen.strokeStyle = stroke;
  pen.lineWidth = Number.parseFloat(strokeWidth);
  pen.lineCap = pen.lineJoin = "round";
  pen.stroke(new Path2D(line.getAttribute("d") ?? ""));
}

interface Line {
  text: string;
  left: number;
  top: number;
  height: number;
}

/** As the page has broken the text. */
function linesOf(node: Text): Line[] {
  const lines: Line[] = [];
  const range = document.createRange();
  let place = 0;
  // Goes by whole characters, while a range counts UTF-16 units. An emoji may take two of them, so
  // `place` grows by the letter's length.
  for (const letter of node.data) {
    range.setStart(node, place);
    place += letter.length;
    range.setEnd(node, place);
    if (letter === "\n") continue;
    const [box] = range.getClientRects();
    const line = lines.at(-1);
    // A letter starts a new line when its top is at least half a line lower. After a line at 100
    // with height 20, a top of 110 does and one of 105 doesn't. A letter without a box joins the
    // line before it, or is dropped if there is none.
    const isBelow = box && !(line && box.top < line.top + line.height / 2);
    if (isBelow) lines.push({ text: letter, left: box.left, top: box.top, height: box.height });
    else if (line) line.text += letter;
  }
  return lines;
}

/**
 * The computed form of a single shadow, colour first. "none" or several shadows don't match, and
 * the text is drawn without any.
 */
const SHADOW = /^(rgba?\([^)]*\)) (\S+)px (\S+)px (\S+)px$/;

function drawText(canvas: Canvas, node: Text): void {
  const element = node.parentElement;
  if (!element) return;
  const { pen, scale } = canvas;
  const { fontFamily, fontWeight, fontSize, color, textShadow } = getComputedStyle(element);
  // Of a view that is drawn larger or smaller than it is laid out.
  const zoom = element.getBoundingClientRect().width / element.offsetWidth;
  toPage(canvas);
  pen.font = `${fontWeight} ${Number.parseFloat(fontSize) * zoom}px ${fontFamily}`;
  pen.fillStyle = color;
  const [, shadow = "transparent", x = 0, y = 0, blur = 0] = SHADOW.exec(textShadow) ?? [];
  pen.shadowColor = shadow;
  // A canvas doesn't apply its transform to shadows, so `scale` is multiplied in by hand, unlike
  // for the font size.
  pen.shadowOffsetX = Number(x) * zoom * scale;
  pen.shadowOffsetY = Number(y) * zoom * scale;
  pen.shadowBlur = Number(blur) * zoom * scale;
  for (const { text, left, top } of linesOf(node)) {
    // Text is placed by its baseline, but the box gives its top, so the font's ascent is added.
    pen.fillText(text, left, top + pen.measureText(text).fontBoundingBoxAscent);
  }
  // Else the pictures and lines that follow would cast the shadow too.
  pen.shadowColor = "transparent";
}

/** Everything in the order in which the page paints it. */
function draw(view: HTMLElement): HTMLCanvasElement {
  const canvas = canvasFor(view);
  const nodes = document.createTreeWalker(view, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT);
  for (let node = nodes.nextNode(); node; node = nodes.nextNode()) {
    if (node instanceof HTMLImageElement) drawPicture(canvas, node);
    else if (node instanceof SVGPathElement) drawLine(canvas, node);
    else if (node instanceof Text) drawText(canvas, node);
  }
  return canvas.pen.canvas;
}

export const viewCapture: ViewCapture = {
  capture: (view, { quality, to }) =>
    guarded("viewCapture", "capture", async () => {
      const element = view as unknown as HTMLElement;
      // An image not decoded yet would be drawn empty. One that can't be decoded makes the whole
      // capture fail.
      await Promise.all([...element.querySelectorAll("img")].map((image) => image.decode()));
      const canvas = draw(element);
      const jpeg = await new Promise<Blob | null>((resolve) =>
        canvas.toBlob(resolve, "image/jpeg", quality),
      );
      if (!jpeg) throw new Error("the picture could not be written");
      await files.writeBytes(to, new Uint8Array(await jpeg.arrayBuffer()));
    }),
};
