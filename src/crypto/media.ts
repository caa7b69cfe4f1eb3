export type { MessageAttachment } from "@/types/message";
export { type BlobRef, formatBlobUri, parseBlobUri } from "./media/blobUri";
export {
  type BlobState,
  deletePersistedMedia,
  isElsewhere,
  keptBytesOf,
  persistEncryptedBlob,
} from "./media/keptBlobs";
export {
  downloadAndDecryptMedia,
  type MediaResolution,
  purgeCachedDecryptedMedia,
  resolveKeptMedia,
  resolveMedia,
  resolveMediaDetailed,
} from "./media/openedMedia";
export { MAX_SEALED_BYTES } from "./media/sealedFiles";
export {
  attachmentTypeOf,
  encryptAndUploadAll,
  encryptAndUploadMedia,
  type PickedItem,
  refuseTooLarge,
  UploadUnansweredError,
  uploadFileToRelay,
} from "./media/upload";

/**
 * Pictures, videos, voice notes and files. They travel encrypted by way of a relay; a message only
 * carries the reference, and with it the key.
 */
