import * as SQLite from "@journeyapps/wa-sqlite";
import createModule from "@journeyapps/wa-sqlite/dist/mc-wa-sqlite.mjs";
import type { FacadeVFS } from "@journeyapps/wa-sqlite/src/FacadeVFS.js";
import { inTurn } from "@/utils/inTurn";
import { locks } from "@/utils/locks";
import { messageOf } from "@/utils/messageOf";
import { storageService } from "../storage/storageService";
import { addExportFunction } from "./exportFunction";
import type { OpenDatabase, SqliteConnection, SqlRow, SqlValue } from "./types";

interface EngineParts {
  wasmBinary: ArrayBuffer | Uint8Array;
  createFileSystem(module: object): FacadeVFS;
  /** Before a database's file is opened. */
  prepare?(fileName: string): Promise<void>;
  /** Ends every operation, also one that failed: stores what it changed. */
  settle?(): Promise<void>;
}

const CACHE_KIB = 64_000;

/** Larger whole numbers would be bound as REAL, and get a ".0" in a column of text. */
const exact = (value: SqlValue) =>
  Number.isSafeInteger(value) && value !== (Number(value) | 0) ? BigInt(value as number) : value;

/** As on the phone, where a number is a number whatever its size. */
const readable = (cell: SqlValue | bigint | undefined): SqlValue =>
  typeof cell === "bigint" ? Number(cell) : (cell ?? null);

/** SQLite in WebAssembly, with the file format of SQLCipher 4. */
export async function createEngine(parts: EngineParts): Promise<OpenDatabase> {
  const { wasmBinary, createFileSystem, prepare, settle } = parts;
  const module: object = await createModule({ wasmBinary });
  const api = SQLite.Factory(module);
  const fileSystem = createFileSystem(module);
  api.vfs_register(fileSystem, false);

  async function rows(
    database: number,
    sql: string,
    values: readonly SqlValue[],
    limit = Infinity,
  ) {
    const found: SqlRow[] = [];
    for await (const statement of api.statements(database, sql)) {
      if (values.length > 0) api.bind_collection(statement, values.map(exact));
      const names = api.column_names(statement);
      while ((await api.step(statement)) === SQLite.SQLITE_ROW) {
        const cells = api.row(statement) as (SqlValue | bigint)[];
        found.push(Object.fromEntries(names.map((name, i) => [name, readable(cells[i])])));
        if (found.length >= limit) return found;
      }
    }
    return found;
  }

  async function execute(database: number, sql: string): Promise<void> {
    await api.exec(database, sql);
    // Reads the file, so it can't come before the key. A wrong key shows at the first real read.
    if (/^\s*PRAGMA\s+key\b/i.test(sql)) {
      await api.exec(database, `PRAGMA cache_size=-${CACHE_KIB}`).catch(() => {});
    }
  }

  async function openFile(fileName: string): Promise<number> {
    await prepare?.(fileName);
    // The library has one place for the result: of two openings at once, both would get the second.
    const database = await inTurn(locks.databaseOpening, () =>
      api.open_v2(fileName, undefined, `multipleciphers-${fileSystem.name}`),
    );
    // The cipher holds for ATTACH too. It leaves temporary files as they are: none may reach a disk.
    await api.exec(
      database,
      "PRAGMA cipher='sqlcipher'; PRAGMA legacy=4; PRAGMA temp_store=MEMORY;",
    );
    addExportFunction(api, module, database);
    return database;
  }

  const { open } = storageService("sqlite", [], {
    async open(fileName: string): Promise<SqliteConnection> {
      let opened: number | null = await openFile(fileName);
      let isRefused = false;

      async function operation<T>(work: (database: number) => Promise<T>): Promise<T> {
        if (opened === null) throw new Error("Access to closed resource");
        // On the phone too, the first read alone tells what is wrong with a file or its key.
        if (isRefused) throw new Error("out of memory");
        try {
          return await work(opened);
        } catch (error) {
          isRefused = messageOf(error).includes("not a database");
          throw error;
        } finally {
          await settle?.();
        }
      }

      return storageService<SqliteConnection>("sqlite", ["close"], {
        execute: (sql) => operation((database) => execute(database, sql)),
        run: (sql, values = []) =>
          operation(async (database) => {
            await rows(database, sql, values);
            return { changes: api.changes(database) };
          }),
        first: <Row extends SqlRow>(sql: string, values: readonly SqlValue[] = []) =>
          operation(
            async (database) => ((await rows(database, sql, values, 1))[0] ?? null) as Row | null,
          ),
        all: <Row extends SqlRow>(sql: string, values: readonly SqlValue[] = []) =>
          operation(async (database) => (await rows(database, sql, values)) as Row[]),
        close: () => {
          isRefused = false;
          return operation(async (database) => {
            opened = null;
            await api.close(database);
          });
        },
      });
    },
  });
  return open;
}
