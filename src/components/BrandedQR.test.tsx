/*
 * Renders the code in a real browser, takes a screenshot of it and has the app's own web reader
 * decode the pixels.
 */
import { render, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { page } from "vitest/browser";
import { readCodes } from "@/platform/camera/readCodes.web";
import { BrandedQR } from "./BrandedQR";

/** As long as the link of somebody with a relay of their own. */
const LINK = `corvane://v2/04H-MASW-9NF6/${"a%2B".repeat(14)}/${"b".repeat(56)}.onion/${"c%2F".repeat(14)}`;

test("a scanner reads a long link despite the mark in its middle", async () => {
  render(
    <div style={{ padding: 20, background: "white" }}>
      <BrandedQR value={LINK} size={180} />
    </div>,
  );
  // The parent is the white, padded box. The code itself is drawn without a border, so this
  // padding gives the scanner its light margin.
  const code = screen.getByRole("img", { name: "QR" }).parentElement as HTMLElement;
  const base64 = await page.screenshot({ element: code, save: false });
  const picture = await fetch(`data:image/png;base64,${base64}`);
  expect(await readCodes(await createImageBitmap(await picture.blob()))).toEqual([LINK]);
});
