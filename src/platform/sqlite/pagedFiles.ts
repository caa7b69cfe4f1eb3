import { read, type StoreName, write } from "../storage/browserStore";
import { FileLocks } from "./locks";
import { readInWorker } from "./pieceReader";
import { allPiecesOf, PIECE_BYTES, readPieces } from "./pieces";

const STORES: readonly StoreName[] = ["pagedFiles", "pages"];

/** A database file in memory. The cipher has encrypted every page before it gets here. */
export interface PagedFile {
  id: number;
  size: number;
  /** Null until it is loaded. Longer than the file, so that the file can grow. */
  data: Uint8Array | null;
  loading?: Promise<void>;
  locks: FileLocks;
  /** Pieces that the browser's storage doesn't have as they are. */
  changed: Set<number>;
  /** What the browser's storage calls it; null before it is first stored. */
  stored: { path: string; size: number } | null;
}

interface Change {
  path: string;
  file: PagedFile;
  size: number;
  pieces: (readonly [index: number, bytes: Uint8Array])[];
}

const isJournal = (path: string) => path.endsWith("-journal");

/** What a worker reads in less time than it takes to start. */
const READ_HERE_BYTES = 2 * (1 << 20);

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
      const path = String(paths[i]);
      this.#files.set(path, { ...this.#newFile(id), size, data: null, stored: { path, size } });
      this.#nextId = Math.max(this.#nextId, id + 1);
    });
  }

  #newFile(id: number): PagedFile {
    const data = new Uint8Array(PIECE_BYTES);
    return { id, size: 0, data, locks: new FileLocks(), changed: new Set(), stored: null };
  }

  paths(): string[] {
    return [...this.#files.keys()];
  }

  get(path: string): PagedFile | undefined {
    return this.#files.get(path);
  }

  create(path: string): PagedFile {
    const file = this.#newFile(this.#nextId++);
    this.#files.set(path, file);
    return file;
  }

  /** Before a file is opened or read. */
  async load(path: string): Promise<void> {
    await this.ready();
    const file = this.#files.get(path);
    if (!file || file.data) return;
    file.loading ??= (async () => {
      try {
        const readFile = file.size > READ_HERE_BYTES ? readInWorker : readPieces;
        file.data = await readFile(file.id, file.size);
      } finally {
        file.loading = undefined;
      }
    })();
    await file.loading;
  }

  async read(path: string, offset: number, length?: number): Promise<Uint8Array> {
    await this.ready();
    const stored = this.#files.get(path);
    const end = offset + (length ?? Infinity);
    if (stored && !stored.data && end <= Math.min(stored.size, PIECE_BYTES)) {
      return (await readPieces(stored.id, end)).slice(offset, end);
    }
    await this.load(path);
    const file = this.#files.get(path);
    if (!file?.data) throw new Error(`no such file: ${path}`);
    return file.data.slice(offset, Math.min(end, file.size));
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
    this.#noteChange(file, offset, end);
  }

  shorten(file: PagedFile, size: number): void {
    if (!file.data || size >= file.size) return;
    file.data.fill(0, size, file.size);
    this.#noteChange(file, size, file.size);
    file.size = size;
  }

  #noteChange(file: PagedFile, from: number, to: number): void {
    for (let i = Math.floor(from / PIECE_BYTES); i * PIECE_BYTES < to; i++) file.changed.add(i);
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
    this.#files.set(to, file);
  }

  /**
   * Settles when everything that changed before the call is stored. When the browser stores none of
   * it, as on a full disk, the files in memory are again as they were stored last.
   */
  flush(): Promise<void> {
    if (!this.#storing && !this.#hasChanges()) return Promise.resolve();
    // What waits for a failing one is undone with it, and fails too.
    const run = (this.#storing ?? Promise.resolve()).then(() => this.#store());
    this.#storing = run;
    const settled = () => {
      if (this.#storing === run) this.#storing = undefined;
    };
    run.then(settled, settled);
    return run;
  }

  #changedFiles(): [string, PagedFile][] {
    return [...this.#files].filter(
      ([path, { changed, stored, size, locks }]) =>
        (changed.size > 0 || stored?.path !== path || stored.size !== size) &&
        !isJournal(path) &&
        !locks.writing,
    );
  }

  #hasChanges = (): boolean => this.#removed.length > 0 || this.#changedFiles().length > 0;

  #takeChanges(): Change[] {
    return this.#changedFiles().map(([path, file]) => {
      const pieces = [...file.changed].flatMap((i) => {
        const start = i * PIECE_BYTES;
        const bytes = file.data?.slice(start, Math.min(start + PIECE_BYTES, file.size));
        return bytes?.length ? [[i, bytes] as const] : [];
      });
      return { path, file, size: file.size, pieces };
    });
  }

  async #store(): Promise<void> {
    if (!this.#hasChanges()) return;
    const changes = this.#takeChanges();
    const removed = this.#removed;
    this.#removed = [];
    for (const { file } of changes) file.changed = new Set();
    try {
      await write(STORES, (store) => {
        this.#put(store("pagedFiles"), store("pages"), changes, removed);
      });
    } catch (error) {
      this.#removed.unshift(...removed);
      await Promise.all(changes.map((change) => this.#undo(change)));
      throw error;
    }
    for (const { file, path, size } of changes) file.stored = { path, size };
  }

  #put(
    names: IDBObjectStore,
    pages: IDBObjectStore,
    changes: readonly Change[],
    removed: readonly { path: string; id: number }[],
  ): void {
    for (const { path, id } of removed) {
      names.delete(path);
      pages.delete(allPiecesOf(id));
    }
    for (const { file } of changes) if (file.stored) names.delete(file.stored.path);
    for (const { file, path, size, pieces } of changes) {
      names.put({ id: file.id, size }, path);
      for (const [i, bytes] of pieces) pages.put(bytes, [file.id, i]);
      pages.delete(allPiecesOf(file.id, Math.ceil(size / PIECE_BYTES)));
    }
  }

  /** A file that can't go back keeps its changes, and the next call tries again. */
  async #undo({ file, pieces }: Change): Promise<void> {
    const before = file.stored;
    const data = before && (await readPieces(file.id, before.size).catch(() => null));
    if (data && !file.locks.writing) {
      Object.assign(file, { data, size: before.size, changed: new Set<number>() });
    } else {
      for (const [i] of pieces) file.changed.add(i);
    }
  }
}

export const pagedFiles = new PagedFiles();
