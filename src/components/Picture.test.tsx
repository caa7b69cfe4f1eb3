/*
 * Renders pictures that are too large, an SVG and two acceptable ones side by side, from files and
 * from data addresses, and counts what reaches the document.
 */
import { render, waitFor } from "@testing-library/react";
import { expect, test } from "vitest";
import { files } from "@/platform/files";
import { pictures } from "@/platform/pictures";
import { SAMPLE_PHOTO } from "@/screens/gallery/samplePicture";
import { VAULT_DARK as t } from "@/theme";
import { fromB64 } from "@/utils/encoding";
import { pictureOf } from "../../test/pictureOf";
import { Avatar } from "./Avatar";
import { Picture } from "./Picture";

/**
 * The bytes begin after the comma of the data address.
 */
const bytesOf = (dataUri: string) => fromB64(dataUri.slice(dataUri.indexOf(",") + 1));
const drawn = () => document.querySelectorAll("img").length;

test("a picture that would fill the memory is never drawn, whatever brings it", async () => {
  const huge = `${files.cacheDirectory}huge.jpg`;
  const fine = `${files.cacheDirectory}fine.jpg`;
  // 18,000 by 18,000 are 324 million pixels, about 1.3 GB at four bytes each.
  await files.writeBytes(huge, bytesOf(pictureOf(18_000, 18_000)));
  await files.writeBytes(fine, bytesOf(SAMPLE_PHOTO));
  render(
    <>
      <Avatar t={t} photoUri={pictureOf(3000, 3000)} />
      <Avatar t={t} name={pictureOf(3000, 3000)} />
      <Avatar t={t} photoUri={huge} />
      <Picture uri={huge} />
      <Picture uri={pictureOf(18_000, 18_000)} />
      <Picture uri="data:image/svg+xml,<svg/>" />
      <Picture uri={fine} />
      <Avatar t={t} photoUri={SAMPLE_PHOTO} />
    </>,
  );
  // The two are the `fine` file and the avatar with the sample photo.
  await waitFor(() => expect(drawn()).toBe(2));
  // The count may reach two before a slower picture appears, so it is taken again later.
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(drawn()).toBe(2);
  // Editing refuses the same file with an error instead of leaving it out.
  await expect(pictures.edit(huge, [], { quality: 1 })).rejects.toThrow("picture_too_large");
});
