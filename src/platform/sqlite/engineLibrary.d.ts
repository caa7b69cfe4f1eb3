/**
 * Gives the compiler types for the library's file system class, which `DiskFiles` and
 * `MemoryFiles` extend, and for imported `.wasm` files. It adds nothing at run time.
 */
declare module "@journeyapps/wa-sqlite/src/FacadeVFS.js" {
  import { Base } from "@journeyapps/wa-sqlite/src/VFS.js";

  /** Buffers are views that survive growing memory; take `subarray()` before handing them on. */
  export class FacadeVFS extends Base {
    /**
     * The methods return an SQLite result code; what else they find goes out through the
     * `DataView`.
     */
    jOpen(name: string | null, handle: number, flags: number, flagsOut: DataView): number;
    jClose(handle: number): number;
    jRead(handle: number, into: Uint8Array, offset: number): number;
    jWrite(handle: number, from: Uint8Array, offset: number): number;
    jTruncate(handle: number, size: number): number;
    jFileSize(handle: number, sizeOut: DataView): number;
    jDelete(name: string, syncFolder: number): number;
    jAccess(name: string, flags: number, foundOut: DataView): number;
    jLock(handle: number, level: number): number;
    jUnlock(handle: number, level: number): number;
    jCheckReservedLock(handle: number, reservedOut: DataView): number;
  }
}

declare module "*.wasm" {
  // `Asset.fromModule` turns this number into an address to fetch.
  const asset: number;
  export default asset;
}
