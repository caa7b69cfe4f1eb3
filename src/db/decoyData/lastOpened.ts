import { files } from "@/platform/files";

/**
 * The name of an empty file says which was opened last, the user's own profile or the decoy: on a full disk
 * the secure store takes nothing, but a file can still be renamed. To others the names tell nothing.
 */
const uriOf = (name: "state.0" | "state.1"): string => files.documentDirectory + name;
const ownUri = (): string => uriOf("state.0");
const decoyUri = (): string => uriOf("state.1");

const exists = async (uri: string): Promise<boolean> => (await files.info(uri)).exists;

/** False also where there is no such file yet. */
export const isDecoyNamed = (): Promise<boolean> => exists(decoyUri());

const make = (uri: string): Promise<void> => files.writeBytes(uri, new Uint8Array());

/** Surely on a full disk only once `nameOwn` has made the file. */
export async function nameDecoy(): Promise<void> {
  if (await isDecoyNamed()) return;
  if (await exists(ownUri())) await files.move(ownUri(), decoyUri());
  else await make(decoyUri());
}

export async function nameOwn(): Promise<void> {
  if (await isDecoyNamed()) await files.move(decoyUri(), ownUri());
  else if (!(await exists(ownUri()))) await make(ownUri());
}

export const forgetLastOpened = async (): Promise<void> => {
  await Promise.all([ownUri(), decoyUri()].map(files.remove));
};
