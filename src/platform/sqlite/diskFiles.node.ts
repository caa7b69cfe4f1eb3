/*
 * Serves SQLite's file calls from a folder on the disk, synchronously through `node:fs`. `jOpen`
 * stores a handle under the id it is given, and the calls on an open file look it up by this id
 * until `jClose`. Handles on the same file share one `Inode`, so a lock taken through one is seen
 * through the others. An id that isn't open makes these calls throw, except `jClose`, which
 * reports success.
 */
import * as fs from "node:fs";
import { resolve } from "node:path";
import { FacadeVFS } from "@journeyapps/wa-sqlite/src/FacadeVFS.js";
import * as VFS from "@journeyapps/wa-sqlite/src/VFS.js";
import { FileLocks } from "./locks";

interface Inode {
  number: number;
  handles: number;
  locks: FileLocks;
}

interface Handle {
  descriptor: number;
  path: string;
  inode: Inode;
  temporary: boolean;
}

/** SQLite's files on the disk. Locks hold between the connections of this process only. */
export class DiskFiles extends FacadeVFS {
  override mxPathname = 1024;
  readonly #handles = new Map<number, Handle>();
  readonly #inodes = new Map<number, Inode>();

  constructor(
    module: object,
    private readonly folder: string,
  ) {
    super("disk", module);
  }

  #handle(id: number): Handle {
    const handle = this.#handles.get(id);
    if (!handle) throw new Error("the file is closed");
    return handle;
  }

  /**
   * Goes by the inode number rather than the path, so two paths to one file meet at the same
   * locks. The entry is kept until the last handle closes, as the count in `handles` tells.
   */
  #inodeOf(descriptor: number): Inode {
    const number = fs.fstatSync(descriptor).ino;
    const inode = this.#inodes.get(number) ?? { number, handles: 0, locks: new FileLocks() };
    this.#inodes.set(number, inode);
    return inode;
  }

  override jOpen(name: string | null, id: number, flags: number, flagsOut: DataView): number {
    // SQLite gives no name for a temporary file. The process and the handle id keep such files
    // apart.
    const path = resolve(this.folder, name || `.temporary-${process.pid}-${id}`);
    try {
      const exists = fs.existsSync(path);
      if (!exists && !(flags & VFS.SQLITE_OPEN_CREATE)) return VFS.SQLITE_CANTOPEN;
      // `w+` empties a file that exists, so it serves new ones only.
      const descriptor = fs.openSync(path, exists ? "r+" : "w+");
      const inode = this.#inodeOf(descriptor);
      inode.handles++;
      const temporary = !name || (flags & VFS.SQLITE_OPEN_DELETEONCLOSE) !== 0;
      this.#handles.set(id, { descriptor, path, inode, temporary });
      flagsOut.setInt32(0, flags, true);
      return VFS.SQLITE_OK;
    } catch {
      return VFS.SQLITE_CANTOPEN;
    }
  }

  override jClose(id: number): number {
    const handle = this.#handles.get(id);
    if (!handle) return VFS.SQLITE_OK;
    this.#handles.delete(id);
    // Level 0 drops the lock entirely. Otherwise a closed handle would go on blocking the other
    // connections.
    handle.inode.locks.unlock(id, 0);
    if (--handle.inode.handles === 0) this.#inodes.delete(handle.inode.number);
    fs.closeSync(handle.descriptor);
    if (handle.temporary) fs.rmSync(handle.path, { force: true });
    return VFS.SQLITE_OK;
  }

  override jRead(id: number, into: Uint8Array, offset: number): number {
    const bytes = into.subarray();
    const read = fs.readSync(this.#handle(id).descriptor, bytes, 0, bytes.length, offset);
    if (read === bytes.length) return VFS.SQLITE_OK;
    // SQLite expects the rest of a short read to be zeros: with 100 bytes wanted and 40 left in
    // the file, bytes 40 to 99 are cleared.
    bytes.fill(0, read);
    return VFS.SQLITE_IOERR_SHORT_READ;
  }

  override jWrite(id: number, from: Uint8Array, offset: number): number {
    const bytes = from.subarray();
    fs.writeSync(this.#handle(id).descriptor, bytes, 0, bytes.length, offset);
    return VFS.SQLITE_OK;
  }

  override jTruncate(id: number, size: number): number {
    fs.ftruncateSync(this.#handle(id).descriptor, size);
    return VFS.SQLITE_OK;
  }

  override jFileSize(id: number, sizeOut: DataView): number {
    sizeOut.setBigInt64(0, BigInt(fs.fstatSync(this.#handle(id).descriptor).size), true);
    return VFS.SQLITE_OK;
  }

  override jDelete(name: string): number {
    // With `force`, a file that is already gone counts as deleted.
    fs.rmSync(resolve(this.folder, name), { force: true });
    return VFS.SQLITE_OK;
  }

  override jAccess(name: string, _flags: number, foundOut: DataView): number {
    foundOut.setInt32(0, fs.existsSync(resolve(this.folder, name)) ? 1 : 0, true);
    return VFS.SQLITE_OK;
  }

  override jLock(id: number, level: number): number {
    return this.#handle(id).inode.locks.lock(id, level) ? VFS.SQLITE_OK : VFS.SQLITE_BUSY;
  }

  override jUnlock(id: number, level: number): number {
    this.#handle(id).inode.locks.unlock(id, level);
    return VFS.SQLITE_OK;
  }

  override jCheckReservedLock(id: number, reservedOut: DataView): number {
    // Also 1 when the writing lock is this handle's own.
    reservedOut.setInt32(0, this.#handle(id).inode.locks.writing ? 1 : 0, true);
    return VFS.SQLITE_OK;
  }
}
