import type { Files } from "./types";

/** Who shows a file, and must know when it has been written anew under the same name. */
const watchers = new Map<string, Set<() => void>>();

/** Returns the function that ends the watching. */
export function watchFile(uri: string, onChange: () => void): () => void {
  const watching = watchers.get(uri) ?? new Set();
  watchers.set(uri, watching.add(onChange));
  return () => {
    watching.delete(onChange);
    if (watching.size === 0 && watchers.get(uri) === watching) watchers.delete(uri);
  };
}

async function changing(uri: string, work: Promise<void>): Promise<void> {
  await work;
  for (const onChange of [...(watchers.get(uri) ?? [])]) onChange();
}

/** The same files, told to their watchers. */
export const watched = (files: Files): Files => ({
  ...files,
  writeBytes: (uri, bytes) => changing(uri, files.writeBytes(uri, bytes)),
  move: (from, to) => changing(to, files.move(from, to)),
  copy: (from, to) => changing(to, files.copy(from, to)),
});
