/*
 * Writes a file that is named like opened media into the cache and has it copied under a name that
 * another app may show. The copy has to lie in a folder of its own beside the source, with a
 * cleaned name and the same bytes. At the end the purge of decrypted media must take the copy
 * along.
 */
import { expect, test } from "vitest";
import { purgeCachedDecryptedMedia } from "@/crypto/media";
import { files } from "@/platform/files";
import { utf8 } from "@/utils/encoding";
import { OPENED_PREFIX } from "@/utils/mediaPaths";
import { namedCopy } from "./namedCopy";

test.each([
  ["Plan 50% #2.pdf", "Plan 50% #2.pdf"],
  ["../../databases\\corvane.db", "corvane.db"],
  ["..", "file"],
  [`${"ü".repeat(300)}\ud83d.pdf`, /^ü{75} \.pdf$/],
])(
  "another app sees %j under a name of its own, until the copies are purged",
  async (name, shown) => {
    const path = `${files.cacheDirectory}${OPENED_PREFIX}blob.key.pdf`;
    await files.writeBytes(path, utf8("plan"));
    const copy = await namedCopy(path, name);
    const folder = `${path}.named`;
    expect(copy.startsWith(`${folder}/`)).toBe(true);
    // Of 300 "ü" 75 are left: the last 80 UTF-16 units also hold the lone surrogate, which turns
    // into a space, and ".pdf".
    expect(await files.list(folder)).toEqual([
      shown instanceof RegExp ? expect.stringMatching(shown) : shown,
    ]);
    expect(await files.readBytes(copy)).toEqual(utf8("plan"));
    await purgeCachedDecryptedMedia();
    expect((await files.info(copy)).exists).toBe(false);
  },
);
