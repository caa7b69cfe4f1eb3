import { setFault } from "@/platform/faults";

/** Lets a phone's storage end between two writes. */

const WRITES = ["sqlite.run", "secureStore.setItem", "secureStore.deleteItem", "files.writeBytes"];

let writes = 0;
let last = Number.POSITIVE_INFINITY;
let end = () => {};

for (const operation of process.env.SLOW_STORAGE ? [] : WRITES) {
  setFault(operation, async (write) => {
    if (writes++ >= last) end();
    return write();
  });
}

export const countWrites = (): number => writes;

function endAfter(more: number, how: () => void): void {
  last = writes + more;
  end = how;
}

/** The phone's process ends. */
export const dieAfter = (more: number): void => endAfter(more, () => process.exit());

/** What the phone says of its disk. Null: what is true. */
export function sayFreeBytes(bytes: number | null): void {
  const say = async <T>(): Promise<T> => bytes as T;
  setFault("files.freeBytes", bytes === null ? null : say);
}

/** Null: there is room again. */
export const fillDiskAfter = (more: number | null): void =>
  endAfter(more ?? Number.POSITIVE_INFINITY, () => {
    throw new Error("the disk is full");
  });
