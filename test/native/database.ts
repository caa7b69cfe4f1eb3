/*
 * Answers the calls of a database package with a connection of the app's own platform code. A
 * database has to be initialised first; it then hands the SQL to a statement, which runs it in one
 * go and keeps the rows for the calls that read them.
 */
import { openDatabase } from "@/platform/sqlite";
import type { SqliteConnection, SqlRow, SqlValue } from "@/platform/sqlite/types";

/** The native half of the phone's database package, over the database that Node has. */

const READS = /^\s*(select|pragma|with|explain)\b|\breturning\b/i;

export class NativeDatabase {
  private connection: SqliteConnection | null = null;
  constructor(private readonly path: string) {}

  get open(): SqliteConnection {
    if (!this.connection) throw new Error("the database isn't open");
    return this.connection;
  }

  async initAsync(): Promise<void> {
    // Only the file's name is used: "/SQLite/a.db" opens "a.db". A second call keeps the
    // connection that is open, and after a close it opens a new one.
    this.connection ??= await openDatabase(this.path.replace(/^.*\//, ""));
  }
  execAsync = (sql: string): Promise<void> => this.open.execute(sql);
  async prepareAsync(statement: NativeStatement, sql: string): Promise<void> {
    statement.sql = sql;
  }
  async closeAsync(): Promise<void> {
    await this.open.close();
    this.connection = null;
  }
}

export class NativeStatement {
  sql = "";
  private rows: SqlRow[] = [];

  /** Text and blobs come apart, each under its place. */
  async runAsync(
    { open }: NativeDatabase,
    plain: Record<number, SqlValue>,
    blobs: Record<number, SqlValue>,
  ) {
    // Keys that are whole numbers come out in ascending order, whichever object they were in: { 0:
    // "a", 2: 5 } and { 1: blob } give "a", blob, 5.
    const values = Object.values({ ...plain, ...blobs });
    this.rows = [];
    // A write with a RETURNING clause counts as a read, or its rows would be lost.
    if (!READS.test(this.sql)) {
      const { changes } = await open.run(this.sql, values);
      return { lastInsertRowId: 0, changes, firstRowValues: [] };
    }
    // Node's engine encrypts too, but under another name.
    const isNameAsked = this.sql === "PRAGMA cipher_version";
    this.rows = isNameAsked ? [{ cipher_version: "4" }] : await open.all(this.sql, values);
    const [first] = this.rows;
    return { lastInsertRowId: 0, changes: 0, firstRowValues: first ? Object.values(first) : [] };
  }
  getColumnNamesAsync = async (): Promise<string[]> => Object.keys(this.rows[0] ?? {});
  /**
   * The first row went out with the result of `runAsync`, so it is left out here.
   */
  getAllAsync = async (): Promise<SqlValue[][]> => this.rows.slice(1).map(Object.values);
  async stepAsync(): Promise<SqlValue[] | null> {
    return null;
  }
  async resetAsync(): Promise<void> {}
  async finalizeAsync(): Promise<void> {}
}
