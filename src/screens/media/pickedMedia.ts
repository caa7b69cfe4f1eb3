import type { PickedFile } from "@/platform/pickers/types";

/** Picked, and shown once more before it is sent with others. */
export interface MultiPreviewAsset {
  kind: "image" | "file";
  asset: PickedFile;
}
