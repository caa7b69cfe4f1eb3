/** The one IndexedDB database that holds everything this phone keeps in the browser. */
const DATABASE = "corvane";

/** "pages" holds the database files in pieces, "files" all others whole. */
export type StoreName = "secrets" | "files" | "pagedFiles" | "pages";
const STORES: readonly StoreName[] = ["secrets", "files", "pagedFiles", "pages"];

let opened: Promise<IDBDatabase> | undefined;

export const resultOf = <T>(request: IDBRequest<T>): Promise<T> =>
  new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });

const finished = (transaction: IDBTransaction): Promise<void> =>
  new Promise((resolve, reject) => {
    transaction.oncomplete = () => resolve();
    transaction.onabort = () => reject(transaction.error);
  });

function abort(transaction: IDBTransaction): void {
  try {
    transaction.abort();
  } catch {} // it has ended already
}

function database(): Promise<IDBDatabase> {
  opened ??= (async () => {
    const request = indexedDB.open(DATABASE, 1);
    request.onupgradeneeded = () => {
      for (const store of STORES) request.result.createObjectStore(store);
    };
    const database = await resultOf(request);
    // The browser has taken the storage away; what the page still has in memory belongs to nothing.
    database.onclose = () => location.reload();
    void navigator.storage?.persist?.(); // or it may do so whenever it wants the space
    return database;
  })();
  opened.catch(() => {
    opened = undefined;
  });
  return opened;
}

export async function read<T>(
  store: StoreName,
  query: (store: IDBObjectStore) => IDBRequest<T>,
): Promise<T> {
  return resultOf(query((await database()).transaction(store).objectStore(store)));
}

/** All changes that `work` makes land together, or none of them. */
export async function write(
  stores: readonly StoreName[],
  work: (store: (name: StoreName) => IDBObjectStore) => void | Promise<void>,
): Promise<void> {
  const transaction = (await database()).transaction(stores, "readwrite", {
    durability: "relaxed",
  });
  const end = finished(transaction);
  end.catch(() => {}); // `work` may fail first
  try {
    await work((name) => transaction.objectStore(name));
  } catch (error) {
    abort(transaction);
    throw error;
  }
  await end;
}

export const everythingBelow = (prefix: string): IDBKeyRange =>
  IDBKeyRange.bound(prefix, `${prefix}\uffff`);
