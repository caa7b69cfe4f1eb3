/*
 * Adds an SQL function to one connection that copies schema and rows from its main database into
 * an attached one. A call reads the whole schema first, then creates and fills the tables one by
 * one, and creates the remaining entries last. What `check` throws on the way becomes the error of
 * the calling statement.
 */
import * as SQLite from "@journeyapps/wa-sqlite";
import { messageOf } from "@/utils/messageOf";

/** What is used of the engine's C interface. */
interface CModule {
  ccall(name: string, result: "string", types: string[], args: unknown[]): string;
  ccall(name: string, result: "number" | null, types: string[], args: unknown[]): number;
  getValue(address: number, type: "*"): number;
  _malloc(size: number): number;
  _free(address: number): void;
  _sqlite3_step(statement: number): number;
  _sqlite3_finalize(statement: number): number;
}

interface SchemaEntry {
  type: string;
  name: string;
  sql: string;
}

/**
 * Entries without SQL are indexes that SQLite makes by itself, and names with `sqlite_` are
 * reserved, so neither can be created by a statement. The underscore is escaped because LIKE takes
 * it for any character.
 */
const SCHEMA = `SELECT type, name, sql FROM main.sqlite_schema
  WHERE sql IS NOT NULL AND name NOT LIKE 'sqlite\\_%' ESCAPE '\\' ORDER BY rowid`;

/**
 * Doubles quotes within the name: `a"b` becomes `"a""b"`.
 */
const quoted = (name: string) => `"${name.replaceAll('"', '""')}"`;

/**
 * SQLCipher's `sqlcipher_export(target)`, which this engine lacks: copies the main database into an
 * attached one. As there, the schema version isn't copied. It runs statements from within one, so
 * it needs the C interface.
 */
export function addExportFunction(api: SQLiteAPI, engine: object, database: number): void {
  const c = engine as CModule;

  function check(code: number): void {
    if (code !== SQLite.SQLITE_OK) {
      throw new Error(c.ccall("sqlite3_errmsg", "string", ["number"], [database]));
    }
  }

  function execute(sql: string): void {
    const types = ["number", "string", "number", "number", "number"];
    // The zeros mean no callback and no place for a message, which `check` gets from the
    // connection instead.
    check(c.ccall("sqlite3_exec", "number", types, [database, sql, 0, 0, 0]));
  }

  function readSchema(): SchemaEntry[] {
    // Room for one 32-bit pointer, where `sqlite3_prepare_v2` puts the address of the statement.
    const address = c._malloc(4);
    try {
      const types = ["number", "string", "number", "number", "number"];
      check(c.ccall("sqlite3_prepare_v2", "number", types, [database, SCHEMA, -1, address, 0]));
      const statement = c.getValue(address, "*");
      const text = (column: number) =>
        c.ccall("sqlite3_column_text", "string", ["number", "number"], [statement, column]);
      const entries: SchemaEntry[] = [];
      while (c._sqlite3_step(statement) === SQLite.SQLITE_ROW) {
        entries.push({ type: text(0), name: text(1), sql: text(2) });
      }
      c._sqlite3_finalize(statement);
      return entries;
    } finally {
      c._free(address);
    }
  }

  function copyInto(target: string): void {
    const schema = readSchema();
    // Puts the target before the name: for `"backup"`, `CREATE TABLE notes (id)` becomes `CREATE
    // TABLE "backup".notes (id)`.
    const create = ({ sql }: SchemaEntry) =>
      execute(
        sql.replace(
          /^CREATE (UNIQUE INDEX|TABLE|INDEX|VIEW|TRIGGER) /i,
          (start) => `${start}${target}.`,
        ),
      );
    for (const table of schema.filter(({ type }) => type === "table")) {
      create(table);
      const name = quoted(table.name);
      execute(`INSERT INTO ${target}.${name} SELECT * FROM main.${name}`);
    }
    // Comes after the rows, since a trigger that already existed would fire for each row inserted.
    schema.filter(({ type }) => type !== "table").forEach(create);
  }

  api.create_function(
    database,
    "sqlcipher_export",
    1,
    SQLite.SQLITE_UTF8,
    0,
    (context, [target = 0]) => {
      try {
        copyInto(quoted(String(api.value(target))));
        api.result(context, null);
      } catch (error) {
        const types = ["number", "string", "number"];
        // The length of -1 lets SQLite read the message up to its closing zero.
        c.ccall("sqlite3_result_error", null, types, [context, messageOf(error), -1]);
      }
    },
  );
}
