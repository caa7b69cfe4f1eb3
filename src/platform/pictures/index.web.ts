/*
 * Measures and edits pictures with the browser's own decoder and canvases. An edit unfolds the
 * source into a bitmap, lays it on white and hands the canvas from step to step, each of which
 * draws on a new one. The last canvas is written as a JPEG, and its sides are the ones reported.
 * Both methods call `refuseHuge` before the browser decodes anything.
 */
import { guarded } from "../faults";
import { files } from "../files";
import { refuseHuge } from "./refuseHuge";
import type { PictureStep, Pictures } from "./types";

async function read(uri: string): Promise<ImageBitmapSource> {
  if (uri.startsWith("file://")) return new Blob([new Uint8Array(await files.readBytes(uri))]);
  // An "https:" address ends here, before the browser would fetch it.
  if (!/^(data|blob):/.test(uri)) throw new Error("not a picture of this device");
  const image = new Image();
  image.src = uri;
  await image.decode();
  return image;
}

function canvasOf(width: number, height: number) {
  const canvas = document.createElement("canvas");
  // A flat picture could round to nothing: 1000 × 2 resized to a width of 100 has a height of 0.2.
  // It becomes 1, because a canvas without height can't be written.
  canvas.width = Math.max(1, Math.round(width));
  canvas.height = Math.max(1, Math.round(height));
  const context = canvas.getContext("2d");
  if (!context) throw new Error("no canvas to draw on");
  context.imageSmoothingQuality = "high";
  return { canvas, context };
}

function apply(source: HTMLCanvasElement, step: PictureStep): HTMLCanvasElement {
  if ("crop" in step) {
    const { x, y, width, height } = step.crop;
    const { canvas, context } = canvasOf(width, height);
    // Moves the crop's corner to 0, 0; the edges of the smaller canvas cut off the rest.
    context.drawImage(source, -x, -y);
    return canvas;
  }
  if ("resizeToWidth" in step) {
    const width = step.resizeToWidth;
    // The height follows the width: 400 × 300 resized to 200 gives 300 * 200 / 400 = 150.
    const { canvas, context } = canvasOf(width, (source.height * width) / source.width);
    context.drawImage(source, 0, 0, canvas.width, canvas.height);
    return canvas;
  }
  if ("rotate" in step) {
    // Any angle but 180 is taken for a quarter turn and swaps the sides: 400 × 300 turned by 90
    // becomes 300 × 400.
    const upright = step.rotate === 180;
    const { canvas, context } = canvasOf(
      upright ? source.width : source.height,
      upright ? source.height : source.width,
    );
    // With the origin in the middle of the new canvas and the source drawn from minus half its
    // sides, it turns about its own centre.
    context.translate(canvas.width / 2, canvas.height / 2);
    context.rotate((step.rotate * Math.PI) / 180);
    context.drawImage(source, -source.width / 2, -source.height / 2);
    return canvas;
  }
  const { canvas, context } = canvasOf(source.width, source.height);
  // Mirroring puts the visible part at negative x. A source 400 wide is drawn from -400 to 0 and
  // so fills the canvas from right to left.
  context.scale(-1, 1);
  context.drawImage(source, -source.width, 0);
  return canvas;
}

async function jpeg(canvas: HTMLCanvasElement, quality: number): Promise<Uint8Array> {
  const blob = await new Promise<Blob | null>((resolve) =>
    canvas.toBlob(resolve, "image/jpeg", quality),
  );
  if (!blob) throw new Error("the picture could not be written");
  return new Uint8Array(await blob.arrayBuffer());
}

export const pictures: Pictures = {
  size: (uri) =>
    guarded("pictures", "size", async () => {
      await refuseHuge(uri);
      const image = new Image();
      const isLoaded = new Promise((resolve, reject) => {
        image.onload = resolve;
        image.onerror = () => reject(new Error("not a picture"));
      });
      image.src = await files.viewUri(uri);
      await isLoaded; // before it is unfolded, which takes as long as all the rest
      return { width: image.naturalWidth, height: image.naturalHeight };
    }),
  edit: (uri, steps, { quality, to }) =>
    guarded("pictures", "edit", async () => {
      await refuseHuge(uri);
      const [first, ...others] = steps;
      // A large picture is never unfolded whole when it is to be small.
      const resizeWidth = first && "resizeToWidth" in first ? first.resizeToWidth : undefined;
      // With a width alone, the browser keeps the proportions.
      const options = resizeWidth ? { resizeWidth, resizeQuality: "high" as const } : {};
      const source = await createImageBitmap(await read(uri), options);
      const { canvas, context } = canvasOf(source.width, source.height);
      context.fillStyle = "#ffffff"; // or what is transparent would be black
      context.fillRect(0, 0, canvas.width, canvas.height);
      context.drawImage(source, 0, 0);
      // The canvas has its own pixels now, so the bitmap's memory can go before the steps make
      // more canvases.
      source.close();
      // A resize that came first was done while unfolding and must not run twice. Without any
      // steps, the canvas on white is itself the result.
      const edited = (resizeWidth ? others : steps).reduce(apply, canvas);
      const target = to ?? `${files.cacheDirectory}pictures/${crypto.randomUUID()}.jpg`;
      await files.writeBytes(target, await jpeg(edited, quality));
      return { uri: target, width: edited.width, height: edited.height };
    }),
};
