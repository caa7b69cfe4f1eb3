import { pickers } from "./";
import { withPickingGuard } from "./picking";
import type { PickedFile } from "./types";

export type PhotoSource = "gallery" | "camera";

/** The picture of a person or group. Null when the user has chosen none. */
export const pickPhoto = (source: PhotoSource): Promise<PickedFile | null> =>
  withPickingGuard(async () =>
    source === "camera" ? pickers.takePicture() : ((await pickers.pickPictures(1))[0] ?? null),
  );
