import { fireEvent, render, screen, waitFor } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { setFault } from "@/platform/faults";
import { files } from "@/platform/files";
import { samplePicture } from "@/screens/gallery/samplePicture";
import { VAULT_DARK } from "@/theme";
import { AvatarCropModal } from "./AvatarCropModal";
import { themedAlert } from "./themedAlert";

vi.mock("./themedAlert", () => ({ themedAlert: vi.fn() }));

afterEach(() => setFault("pictures", null));

function crop() {
  const onConfirm = vi.fn();
  const picture = { imageUri: samplePicture(400, 300), imageWidth: 400, imageHeight: 300 };
  const callbacks = { onConfirm, onCancel: () => {} };
  render(<AvatarCropModal t={VAULT_DARK} visible {...picture} {...callbacks} />);
  fireEvent.click(screen.getByRole("button", { name: "Confirm" }));
  return onConfirm;
}

test("the chosen square becomes a small picture file", async () => {
  const onConfirm = crop();
  const file = `${files.documentDirectory}avatars/self.jpg`;
  await waitFor(() => expect(onConfirm).toHaveBeenCalledExactlyOnceWith(file));
  const jpeg = new Blob([new Uint8Array(await files.readBytes(file))]);
  expect(await createImageBitmap(jpeg)).toMatchObject({ width: 256, height: 256 });
});

test("a failed crop is told, and never hands over the original", async () => {
  setFault("pictures", "fail");
  const onConfirm = crop();
  await waitFor(() => expect(themedAlert).toHaveBeenCalledOnce());
  expect(onConfirm).not.toHaveBeenCalled();
  expect(screen.getByRole("button", { name: "Confirm" })).toBeTruthy();
});
