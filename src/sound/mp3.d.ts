/**
 * Types every imported mp3 as the SoundFile that sounds.load takes.
 */
declare module "*.mp3" {
  const file: import("@/platform/sounds/types").SoundFile;
  export default file;
}
