/**
 * Types each imported .png as a PictureFile, with the type imported inline because a top-level
 * import would make this file a module and the declaration no longer global.
 */
declare module "*.png" {
  const picture: import("@/platform/launcherIcon/types").PictureFile;
  export default picture;
}
