/*
 * Replaces a file under the same path while the hook is mounted. Its argument never changes, so
 * only its watch on the file can bring the new content.
 */
import { renderHook, waitFor } from "@testing-library/react";
import { expect, test } from "vitest";
import { files } from "@/platform/files";
import { utf8 } from "@/utils/encoding";
import { useViewUri } from "./useViewUri";

const PHOTO = `${files.documentDirectory}avatars/self.jpg`;

/**
 * Undefined while the hook has no address yet, which makes waitFor try again.
 */
const contentAt = async (address: string | undefined) =>
  address ? (await fetch(address)).text() : undefined;

test("a photo that is replaced under its name shows anew", async () => {
  await files.writeBytes(PHOTO, utf8("old"));
  const { result } = renderHook(() => useViewUri(PHOTO));
  await waitFor(async () => expect(await contentAt(result.current)).toBe("old"));

  await files.writeBytes(`${PHOTO}.new`, utf8("new"));
  await files.copy(`${PHOTO}.new`, PHOTO);
  await waitFor(async () => expect(await contentAt(result.current)).toBe("new"));
});
