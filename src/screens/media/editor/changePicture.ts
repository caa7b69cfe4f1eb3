import { files } from "@/platform/files";
import { pictures } from "@/platform/pictures";
import type { PictureStep } from "@/platform/pictures/types";
import type { usePictureWork } from "./usePictureWork";
import type { useStage } from "./useStage";

interface Change {
  step: PictureStep;
  quality: number;
  /** The picture as it was given, which stays. */
  original: string;
  /** Changes what lies on the picture, at the moment when the new one is seen. */
  follow: () => void;
}

/** Puts a changed copy of the picture on the stage, in its place. */
export function changePicture(
  { shown, show }: ReturnType<typeof useStage>,
  work: ReturnType<typeof usePictureWork>,
  { step, quality, original, follow }: Change,
): void {
  if (!shown) return;
  work.run(async () => {
    const changed = await pictures.edit(shown.uri, [step], { quality, to: work.newFile() });
    await show(changed.uri, changed);
    follow();
    if (shown.uri !== original) await files.remove(shown.uri).catch(() => {});
  });
}
