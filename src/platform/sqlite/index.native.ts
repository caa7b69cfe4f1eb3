/*
 * Opens databases through `expo-sqlite` and hands out connections that pass their calls on to it.
 * An opening succeeds only after the cipher has answered.
 */
import { openDatabaseAsync } from "expo-sqlite";
import { storageService } from "../storage/storageService";
import {
  CipherMissingError,
  type OpenDatabase,
  type SqliteConnection,
  type SqlRow,
  type SqlValue,
} from "./types";

const { open } = storageService("sqlite", [], {
  /** Each opening is a connection of its own: one that was left open may be on a deleted file. */
  async open(fileName: string): Promise<SqliteConnection> {
    const database = await openDatabaseAsync(fileName, { useNewConnection: true });
    if (!(await database.getFirstAsync("PRAGMA cipher_version"))) {
      // The caller never receives this connection, so it couldn't close it.
      await database.closeAsync();
      throw new CipherMissingError("this build has no SQLCipher");
    }
    return storageService<SqliteConnection>("sqlite", ["close"], {
      execute: (sql) => database.execAsync(sql),
      async run(sql, values = []) {
        const { changes } = await database.runAsync(sql, [...values]);
        return { changes };
      },
      first: <Row extends SqlRow>(sql: string, values: readonly SqlValue[] = []) =>
        database.getFirstAsync<Row>(sql, [...values]),
      all: <Row extends SqlRow>(sql: string, values: readonly SqlValue[] = []) =>
        database.getAllAsync<Row>(sql, [...values]),
      close: () => database.closeAsync(),
    });
  },
});

export const openDatabase: OpenDatabase = open;
