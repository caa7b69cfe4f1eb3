import { read, type StoreName, write } from "../storage/browserStore";
import { FileLocks } from "./locks";

const PIECE_BYTES = 16_384;
const STORES: readonly StoreName[] = ["pagedFiles", "pages"];

/** A database file in memory. The cipher has encrypted every page before it gets here. */
export interface PagedFile {
  id: number;
  size: number;
  /** Null until it is loaded. Longer than the file, so that the file can grow. */
  data: Uint8Array | null;
  loading?: Promise<void>;
  locks: FileLocks;
  /** Pieces that the browser's storage doesn't have yet. */
  changed: Set<number>;
  /** The same for its name or size. */
  renamed: boolean;
  shortened: boolean;
}

const isJournal = (path: string) => path.endsWith("-journal");
const allPiecesOf = (id: number, from = 0) => IDBKeyRange.bound([id, from], [id, Infinity]);

/**
 * The files of the documents' "SQLite/" folder in the browser. They sit in memory; `flush` stores
 * what changed in all of them in one transaction, and leaves out a file that is being written to.
 * A page that is killed therefore comes back at the last commit, and journals need no storing.
 */
class PagedFiles {
  readonly #files = new Map<string, PagedFile>();
  #removed: { path: string; id: number }[] = [];
  #nextId = 1;
  #named: Promise<void> | undefined;
  #storing: Promise<void> | undefined;

  /** Reads which files there are; everything else needs this first. */
  ready(): Promise<void> {
    this.#named ??= this.#readNames().catch((error) => {
      this.#named = undefined;
      throw error;
    });
    return this.#named;
  }

  async #readNames(): Promise<void> {
    const [paths, stored] = await Promise.all([
      read("pagedFiles", (store) => store.getAllKeys()),
      read<{ id: number; size: number }[]>("pagedFiles", (store) => store.getAll()),
    ]);
    stored.forEach(({ id, size }, i) => {
      this.#files.set(String(paths[i]), { ...this.#newFile(id), size, data: null });
      this.#nextId = Math.max(this.#nextId, id + 1);
    });
  }

  #newFile(id: number): PagedFile {
    const data = new Uint8Array(PIECE_BYTES);
    const locks = new FileLocks();
    return { id, size: 0, data, locks, changed: new Set(), renamed: false, shortened: false };
  }

  paths(): string[] {
    return [...this.#files.keys()];
  }

  get(path: string): PagedFile | undefined {
    return this.#files.get(path);
  }

  create(path: string): PagedFile {
    const file = { ...this.#newFile(this.#nextId++), renamed: true };
    this.#files.set(path, file);
    return file;
  }

  /** Before a file is opened or read. */
  async load(path: string): Promise<void> {
    await this.ready();
    const file = this.#files.get(path);
    if (!file || file.data) return;
    file.loading ??= this.#readPieces(file).finally(() => {
      file.loading = undefined;
    });
    await file.loading;
  }

  async #readPieces(file: PagedFile): Promise<void> {
    const [keys, pieces] = await Promise.all([
      read("pages", (store) => store.getAllKeys(allPiecesOf(file.id))),
      read<Uint8Array[]>("pages", (store) => store.getAll(allPiecesOf(file.id))),
    ]);
    const data = new Uint8Array(Math.max(file.size, PIECE_BYTES));
    pieces.forEach((piece, i) => {
      const at = (keys[i] as [number, number])[1] * PIECE_BYTES;
      data.set(piece.subarray(0, Math.max(0, data.length - at)), at);
    });
    file.data = data;
  }

  async read(path: string, offset: number, length?: number): Promise<Uint8Array> {
    await this.load(path);
    const file = this.#files.get(path);
    if (!file?.data) throw new Error(`no such file: ${path}`);
    const end = length === undefined ? file.size : Math.min(offset + length, file.size);
    return file.data.slice(offset, end);
  }

  write(file: PagedFile, bytes: Uint8Array, offset: number): void {
    if (!file.data) throw new Error("the file is not loaded");
    const end = offset + bytes.length;
    if (end > file.data.length) {
      const larger = new Uint8Array(Math.max(end, Math.floor(file.data.length * 1.5)));
      larger.set(file.data.subarray(0, file.size));
      file.data = larger;
    }
    file.data.set(bytes, offset);
    file.size = Math.max(file.size, end);
    for (let i = Math.floor(offset / PIECE_BYTES); i * PIECE_BYTES < end; i++) file.changed.add(i);
  }

  shorten(file: PagedFile, size: number): void {
    if (!file.data || size >= file.size) return;
    file.data.fill(0, size, file.size);
    file.size = size;
    file.shortened = true;
    file.changed.add(Math.floor(size / PIECE_BYTES));
  }

  /** Connections that have the file open keep it. */
  remove(path: string): void {
    const file = this.#files.get(path);
    if (!file) return;
    this.#files.delete(path);
    if (!isJournal(path)) this.#removed.push({ path, id: file.id });
  }

  rename(from: string, to: string): void {
    const file = this.#files.get(from);
    if (!file) throw new Error(`no such file: ${from}`);
    this.remove(to);
    this.#files.delete(from);
    this.#removed.push({ path: from, id: -1 }); // its pieces live on under the new name
    this.#files.set(to, file);
    file.renamed = true;
  }

  /** Settles when everything that changed before the call is stored. */
  flush(): Promise<void> {
    if (!this.#storing && !this.#hasChanges()) return Promise.resolve();
    const run = (this.#storing ?? Promise.resolve()).catch(() => {}).then(() => this.#store());
    this.#storing = run;
    const settled = () => {
      if (this.#storing === run) this.#storing = undefined;
    };
    run.then(settled, settled);
    return run;
  }

  #changedFiles(): [string, PagedFile][] {
    return [...this.#files].filter(
      ([path, file]) =>
        (file.changed.size > 0 || file.renamed || file.shortened) &&
        !isJournal(path) &&
        !file.locks.writing,
    );
  }

  #hasChanges = (): boolean => this.#removed.length > 0 || this.#changedFiles().length > 0;

  async #store(): Promise<void> {
    if (!this.#hasChanges()) return;
    let undo = () => {};
    try {
      await write(STORES, (store) => {
        undo = this.#putChanges(store("pagedFiles"), store("pages"));
      });
    } catch (error) {
      undo(); // nothing was stored, as on a full disk: all of it still counts as changed
      throw error;
    }
  }

  #putChanges(names: IDBObjectStore, pages: IDBObjectStore): () => void {
    const removed = this.#removed;
    this.#removed = [];
    for (const { path, id } of removed) {
      if (!this.#files.has(path)) names.delete(path);
      pages.delete(allPiecesOf(id));
    }
    const stored = this.#changedFiles().map(([path, file]) => {
      const { changed, shortened, size, data } = file;
      names.put({ id: file.id, size }, path);
      for (const i of changed) {
        const start = i * PIECE_BYTES;
        const piece = data?.slice(start, Math.min(start + PIECE_BYTES, size));
        if (piece?.length) pages.put(piece, [file.id, i]);
      }
      if (shortened) pages.delete(allPiecesOf(file.id, Math.ceil(size / PIECE_BYTES)));
      Object.assign(file, { changed: new Set<number>(), renamed: false, shortened: false });
      return { file, changed, shortened };
    });
    return () => {
      this.#removed.unshift(...removed);
      for (const { file, changed, shortened } of stored) {
        for (const i of changed) file.changed.add(i);
        file.shortened ||= shortened;
        file.renamed = true;
      }
    };
  }
}

export const pagedFiles = new PagedFiles();
