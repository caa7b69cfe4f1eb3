/*
 * Serves SQLite's file calls from memory, where `pagedFiles` holds the contents. The calls answer
 * synchronously and can't wait for loading, so a database has to be loaded before `jOpen`. Handles
 * only point to a `PagedFile`, which carries the size and the locks, and changes go through
 * `pagedFiles` rather than straight into the bytes.
 */
import { FacadeVFS } from "@journeyapps/wa-sqlite/src/FacadeVFS.js";
import * as VFS from "@journeyapps/wa-sqlite/src/VFS.js";
import { type PagedFile, pagedFiles } from "./pagedFiles";

const FOLDER = "/documents/SQLite/";
/**
 * `app.db` becomes `/documents/SQLite/app.db`. A path that begins with a slash stays as it is, so
 * applying this twice does no harm.
 */
export const databasePath = (name: string): string => (name.startsWith("/") ? name : FOLDER + name);

interface Handle {
  file: PagedFile;
  path: string;
  temporary: boolean;
}

/** SQLite's files in the browser, on top of `pagedFiles`. */
export class MemoryFiles extends FacadeVFS {
  override mxPathname = 1024;
  readonly #handles = new Map<number, Handle>();

  constructor(module: object) {
    super("memory", module);
  }

  #file(id: number): PagedFile {
    const handle = this.#handles.get(id);
    if (!handle) throw new Error("the file is closed");
    return handle.file;
  }

  override jOpen(name: string | null, id: number, flags: number, flagsOut: DataView): number {
    // A file without a name is temporary; the handle id keeps it apart from others that are open.
    const path = databasePath(name || `temporary-${id}-journal`);
    const existing = pagedFiles.get(path);
    if (!existing && !(flags & VFS.SQLITE_OPEN_CREATE)) return VFS.SQLITE_CANTOPEN;
    const file = existing ?? pagedFiles.create(path);
    if (!file.data) return VFS.SQLITE_CANTOPEN; // it should have been loaded
    const temporary = !name || (flags & VFS.SQLITE_OPEN_DELETEONCLOSE) !== 0;
    this.#handles.set(id, { file, path, temporary });
    flagsOut.setInt32(0, flags, true);
    return VFS.SQLITE_OK;
  }

  override jClose(id: number): number {
    const handle = this.#handles.get(id);
    if (!handle) return VFS.SQLITE_OK;
    this.#handles.delete(id);
    // The lock belongs to the file, which can outlive this handle, so it has to be given up here.
    handle.file.locks.unlock(id, 0);
    if (handle.temporary) pagedFiles.remove(handle.path);
    return VFS.SQLITE_OK;
  }

  override jRead(id: number, into: Uint8Array, offset: number): number {
    const { data, size } = this.#file(id);
    const bytes = into.subarray();
    // With a size of 100, reading 50 bytes at 80 gives a length of 20. At 120 the difference is
    // -20, which becomes 0.
    const length = Math.max(0, Math.min(bytes.length, size - offset));
    if (data && length > 0) bytes.set(data.subarray(offset, offset + length));
    if (length === bytes.length) return VFS.SQLITE_OK;
    // SQLite expects zeros where the file had no bytes; `into` may still hold older contents.
    bytes.fill(0, length);
    return VFS.SQLITE_IOERR_SHORT_READ;
  }

  override jWrite(id: number, from: Uint8Array, offset: number): number {
    pagedFiles.write(this.#file(id), from.subarray(), offset);
    return VFS.SQLITE_OK;
  }

  override jTruncate(id: number, size: number): number {
    pagedFiles.shorten(this.#file(id), size);
    return VFS.SQLITE_OK;
  }

  override jFileSize(id: number, sizeOut: DataView): number {
    sizeOut.setBigInt64(0, BigInt(this.#file(id).size), true);
    return VFS.SQLITE_OK;
  }

  override jDelete(name: string): number {
    // Names pass through `databasePath` as in `jOpen`, or the file wouldn't be found under its
    // key.
    pagedFiles.remove(databasePath(name));
    return VFS.SQLITE_OK;
  }

  override jAccess(name: string, _flags: number, foundOut: DataView): number {
    // Counts a file as present even if its `data` isn't loaded, though `jOpen` would refuse it.
    foundOut.setInt32(0, pagedFiles.get(databasePath(name)) ? 1 : 0, true);
    return VFS.SQLITE_OK;
  }

  override jLock(id: number, level: number): number {
    // A refusal is reported at once as busy; nothing waits here for the other connection.
    return this.#file(id).locks.lock(id, level) ? VFS.SQLITE_OK : VFS.SQLITE_BUSY;
  }

  override jUnlock(id: number, level: number): number {
    this.#file(id).locks.unlock(id, level);
    return VFS.SQLITE_OK;
  }

  override jCheckReservedLock(id: number, reservedOut: DataView): number {
    // Also 1 when this handle itself holds the writing lock.
    reservedOut.setInt32(0, this.#file(id).locks.writing ? 1 : 0, true);
    return VFS.SQLITE_OK;
  }
}
