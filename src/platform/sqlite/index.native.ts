import { openDatabaseAsync } from "expo-sqlite";
import { guarded } from "../faults";
import { CipherMissingError, type OpenDatabase, type SqlRow, type SqlValue } from "./types";

/** Each opening is a connection of its own: one that was left open may be on a deleted file. */
export const openDatabase: OpenDatabase = (fileName) =>
  guarded("sqlite", "open", async () => {
    const database = await openDatabaseAsync(fileName, { useNewConnection: true });
    if (!(await database.getFirstAsync("PRAGMA cipher_version"))) {
      await database.closeAsync();
      throw new CipherMissingError("this build has no SQLCipher");
    }
    return {
      execute: (sql) => guarded("sqlite", "execute", () => database.execAsync(sql)),
      run: (sql, values = []) =>
        guarded("sqlite", "run", async () => {
          const { changes } = await database.runAsync(sql, [...values]);
          return { changes };
        }),
      first: <Row extends SqlRow>(sql: string, values: readonly SqlValue[] = []) =>
        guarded("sqlite", "first", () => database.getFirstAsync<Row>(sql, [...values])),
      all: <Row extends SqlRow>(sql: string, values: readonly SqlValue[] = []) =>
        guarded("sqlite", "all", () => database.getAllAsync<Row>(sql, [...values])),
      close: () => guarded("sqlite", "close", () => database.closeAsync()),
    };
  });
