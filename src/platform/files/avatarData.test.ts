/*
 * Checks toDataUri on a real write and read: the bytes 1, 2, 3 become AQID in base64, and a file
 * that can't be read becomes null instead of an error.
 */
import { expect, test } from "vitest";
import { files } from "./";
import { toDataUri } from "./avatarData";

test("a photo goes as data, and what needs no file as it is", async () => {
  const photo = `${files.cacheDirectory}photo.jpg`;
  await files.writeBytes(photo, new Uint8Array([1, 2, 3]));
  expect(await toDataUri(photo)).toBe("data:image/jpeg;base64,AQID");
  expect(await toDataUri(`${photo}.missing`)).toBeNull();
  for (const avatar of ["fox", "data:image/png;base64,AQID", null]) {
    expect(await toDataUri(avatar)).toBe(avatar);
  }
});
