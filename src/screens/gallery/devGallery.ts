import { type ComponentType, lazy } from "react";
import { startPath } from "@/platform/startPath";

/** What the path "/gallery" shows in place of the app while developing. Builds leave it out. */
export const DevGallery: ComponentType | null =
  __DEV__ && startPath() === "/gallery"
    ? lazy(async () => ({ default: (await import("./GalleryScreen")).GalleryScreen }))
    : null;
