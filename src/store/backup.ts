import { BACKUP_FILE_EXTENSION, encryptBackup, envelopeBytes } from "@/crypto/backup";
import { vault } from "@/crypto/vault";
import { files } from "@/platform/files";
import { WORDLIST_256 } from "@/wordlist256";
import { buildPayload } from "./backup/payload";
import { writeOut } from "./backup/writeOut";
import { useIdentity } from "./identity";

export { noteBackup, readLastBackup } from "./backup/lastBackup";
export {
  IdentityInUseError,
  type MayBeUnknown,
  type MayReplace,
  restoreBackup,
  restorePhrase,
} from "./backup/restore";

/** Carries an identity, and what belongs to it, to another phone. */

export interface ExportedFile {
  uri: string;
  name: string;
  /** Chats that couldn't be read. */
  unread: string[];
}

export async function writeBackup(passphrase: string): Promise<ExportedFile> {
  const { payload, unread } = await buildPayload();
  const envelope = await encryptBackup(payload, passphrase);
  const name = `corvane-backup-${Date.now()}.${BACKUP_FILE_EXTENSION}`;
  const uri = files.cacheDirectory + name;
  await writeOut(uri, await envelopeBytes(envelope));
  return { uri, name, unread };
}

/** One word for each byte of the identity's secret; empty without an identity. */
export function recoveryPhrase(): string {
  const { identity } = useIdentity.getState();
  if (!identity) return "";
  const secret = vault.exportSecret(identity.secretKey);
  const words = Array.from(secret, (byte) => WORDLIST_256[byte]);
  secret.fill(0);
  return words.join(" ");
}
