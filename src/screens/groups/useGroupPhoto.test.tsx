/*
 * Runs a photo through picking, cropping and shrinking on a small page, and checks that the caller
 * gets a file that exists while none of the steps in between leaves one behind.
 */
import { fireEvent, screen, waitFor } from "@testing-library/react";
import { Pressable } from "react-native";
import { expect, test, vi } from "vitest";
import { files } from "@/platform/files";
import { pickers } from "@/platform/pickers";
import { samplePicture } from "@/screens/gallery/samplePicture";
import { renderScreen } from "../../../test/renderScreen";
import { useGroupPhoto } from "./useGroupPhoto";

const onPhoto = vi.fn();

function Page() {
  const { choose, cropper } = useGroupPhoto({ title: "Photo", onPhoto });
  return (
    <>
      <Pressable role="button" aria-label="Choose" onPress={() => void choose("gallery")} />
      {cropper}
    </>
  );
}

test("of a group's photo nothing is left but what the group gets", async () => {
  const picture = { uri: samplePicture(400, 300), width: 400, height: 300 };
  // Takes the place of the system's picker, which a test can't operate.
  vi.spyOn(pickers, "pickPictures").mockResolvedValue([picture]);
  await renderScreen(<Page />);
  fireEvent.click(screen.getByRole("button", { name: "Choose" }));
  fireEvent.click(await screen.findByRole("button", { name: "Confirm" }));
  await waitFor(() => expect(onPhoto).toHaveBeenCalledOnce());
  // The first argument of the last call is the uri that the hook handed over.
  expect((await files.info(onPhoto.mock.lastCall?.[0])).exists).toBe(true);
  // The hook doesn't wait for its removals, so the folder is looked at until it is empty.
  await waitFor(async () =>
    expect(await files.list(`${files.documentDirectory}avatars/`)).toEqual([]),
  );
});
