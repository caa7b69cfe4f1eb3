export type SqlValue = string | number | null | Uint8Array;
export type SqlRow = Record<string, SqlValue>;

/** One open SQLCipher database. */
export interface SqliteConnection {
  /** A script of one or more statements. */
  execute(sql: string): Promise<void>;
  run(sql: string, values?: readonly SqlValue[]): Promise<{ changes: number }>;
  first<Row extends SqlRow = SqlRow>(
    sql: string,
    values?: readonly SqlValue[],
  ): Promise<Row | null>;
  all<Row extends SqlRow = SqlRow>(sql: string, values?: readonly SqlValue[]): Promise<Row[]>;
  close(): Promise<void>;
}

/** This build has plain SQLite, which would ignore every key and write in plain text. */
export class CipherMissingError extends Error {
  override name = "CipherMissingError";
}

/** Opens a file of the documents' "SQLite/" folder; makes it when it is missing. */
export type OpenDatabase = (fileName: string) => Promise<SqliteConnection>;
