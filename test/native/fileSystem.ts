/*
 * Backs two sets of file calls with the disk of the machine that runs the tests. One is an object
 * of functions that take URIs and mostly hands them on to `files`; the other is a pair of classes,
 * where a file turns its URI into a path once and then works on it with synchronous `node:fs`
 * calls. Both give out the same document and cache directories.
 */
import * as fs from "node:fs";
import { fileURLToPath } from "node:url";
import { files } from "@/platform/files";
import { quiet } from "./quiet";

/** The native half of the phone's two file packages. */

interface Relocation {
  from: string;
  to: string;
}

export const legacyFileSystem = quiet({
  documentDirectory: files.documentDirectory,
  cacheDirectory: files.cacheDirectory,
  bundleDirectory: null,
  // What follows the spread wins over fields of the same name from `files.info`. The time is 1 for
  // every file, so none looks newer than another.
  getInfoAsync: async (uri: string) => ({ ...(await files.info(uri)), uri, modificationTime: 1 }),
  readDirectoryAsync: async (uri: string) => fs.readdirSync(fileURLToPath(uri)),
  makeDirectoryAsync: files.makeDirectory,
  getFreeDiskStorageAsync: files.freeBytes,
  deleteAsync: files.remove,
  moveAsync: ({ from, to }: Relocation) => files.move(from, to),
  copyAsync: ({ from, to }: Relocation) => files.copy(from, to),
});

class FileSystemFile {
  private readonly path: string;
  constructor(readonly uri: string) {
    // Throws on anything but a `file:` URL, so a bad URI fails here and not at the first read.
    this.path = fileURLToPath(uri);
  }

  validatePath(): void {}
  get exists(): boolean {
    return fs.existsSync(this.path);
  }
  get size(): number {
    return fs.statSync(this.path).size;
  }
  bytes = async (): Promise<Uint8Array> => Uint8Array.from(fs.readFileSync(this.path));
  textSync = (): string => fs.readFileSync(this.path, "utf8");
  writeSync(content: string | Uint8Array, { append = false } = {}): void {
    // "w" empties a file that exists before it writes; "a" keeps what is there.
    fs.writeFileSync(this.path, content, { flag: append ? "a" : "w" });
  }
  write = async (content: string | Uint8Array): Promise<void> => this.writeSync(content);
  moveSync(to: FileSystemFile): void {
    fs.renameSync(this.path, to.path);
  }
  open() {
    // Read whole at once: later writes don't show in this handle, and `close` has nothing to
    // release.
    const content = fs.readFileSync(this.path);
    return {
      offset: 0,
      readBytesSync(length: number): Uint8Array {
        // `subarray` stops at the end: of 10 bytes, offset 8 and length 4 give 2, and offset 10
        // gives none.
        return Uint8Array.from(content.subarray(this.offset, this.offset + length));
      },
      close() {},
    };
  }
}

class FileSystemDirectory {
  constructor(readonly uri: string) {}
  validatePath(): void {}
  createFile(name: string): FileSystemFile {
    return new FileSystemFile(`${this.uri}/${name}`);
  }
}

export const fileSystem = quiet({
  ...{ documentDirectory: files.documentDirectory, cacheDirectory: files.cacheDirectory },
  ...{ FileSystemFile, FileSystemDirectory },
});
