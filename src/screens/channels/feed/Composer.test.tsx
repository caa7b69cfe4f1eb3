import { cleanup, fireEvent, render, screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { beforeEach, expect, test, vi } from "vitest";
import { files } from "@/platform/files";
import { useMessages } from "@/store/messages";
import { Phone, renderScreen } from "../../../../test/renderScreen";
import { Composer } from "./Composer";
import { postLater, postText } from "./posting";

const PATH = `${files.documentDirectory}channelposts/a.jpg`;
const remove = vi.spyOn(files, "remove");

vi.mock("@/screens/media/stagePicture", async (original) => ({
  ...(await original<typeof import("@/screens/media/stagePicture")>()),
  stagePicture: async () => ({ path: PATH, w: 1, h: 1, name: "a.jpg" }),
}));
vi.mock("./posting", async (original) => ({
  ...(await original<typeof import("./posting")>()),
  postLater: vi.fn(),
  postText: vi.fn(),
}));

beforeEach(() => {
  remove.mockClear();
  vi.mocked(postText).mockClear();
});

const composer = <Composer channelId="channel" mayPost />;
const field = () => screen.getByRole<HTMLTextAreaElement>("textbox");

const SEND = "Send — long-press to schedule";

/** The next one is on its way until the function that this gives is called. */
function holdPost(): (isPosted: boolean) => void {
  let end = (_: boolean) => {};
  vi.mocked(postText).mockReturnValueOnce(
    new Promise((resolve) => {
      end = resolve;
    }),
  );
  return (isPosted) => end(isPosted);
}

async function attachAndPress(...buttons: string[]) {
  const { unmount } = await renderScreen(composer);
  fireEvent.click(screen.getByLabelText("Attach image"));
  await screen.findByText("EXIF STRIPPED");
  for (const name of buttons) fireEvent.click(await screen.findByRole("button", { name }));
  return unmount;
}

test("what is written outlasts the page, and goes once it is posted, whoever has left meanwhile", async () => {
  const end = holdPost();
  const { unmount } = await renderScreen(composer);
  fireEvent.change(field(), { target: { value: "Meeting at six" } });
  unmount();
  await waitFor(() => expect(useMessages.getState().drafts.channel).toBe("Meeting at six"));
  const { unmount: leave } = render(composer, { wrapper: Phone });
  expect(field().value).toBe("Meeting at six");
  fireEvent.click(screen.getByRole("button", { name: SEND }));
  leave();
  render(composer, { wrapper: Phone });
  expect(field().value).toBe("Meeting at six");
  fireEvent.click(screen.getByRole("button", { name: SEND }));
  expect(postText).toHaveBeenCalledTimes(1);
  end(true);
  await waitFor(() => expect(field().value).toBe(""));
  await waitFor(() => expect(useMessages.getState().drafts).toEqual({}));
});

const type = (...texts: string[]) => {
  for (const value of texts) fireEvent.change(field(), { target: { value } });
};

test.each<[string, () => unknown, string]>([
  ["behind it is the next one", () => type("Hi ", "Hi Bring water"), "Bring water"],
  ["over it stays whole", () => type("H", "Hi", "History"), "History"],
  [
    "over it in one go stays whole",
    async () => {
      await userEvent.click(field());
      await userEvent.keyboard("{Control>}a{/Control}");
      await userEvent.paste("History");
    },
    "History",
  ],
])("what is written while a post is on its way: %s", async (_, write, left) => {
  for (const isLeft of [false, true]) {
    const end = holdPost();
    const { unmount } = await renderScreen(composer);
    type("Hi");
    fireEvent.click(screen.getByRole("button", { name: SEND }));
    if (isLeft) {
      unmount();
      render(composer, { wrapper: Phone });
      await waitFor(() => expect(field().value).toBe("Hi")); // stored, it comes back
    }
    await write();
    end(true);
    await waitFor(() => expect(screen.queryByRole("button", { busy: true })).toBeNull());
    await waitFor(() => expect(useMessages.getState().drafts.channel).toBe(left));
    expect(field().value).toBe(left);
    cleanup();
    await useMessages.getState().saveDraft("channel", "");
  }
});

test("whoever comes back sees the picture that is being posted, and has it for another try", async () => {
  const end = holdPost();
  const leave = await attachAndPress(SEND);
  leave();
  render(composer, { wrapper: Phone });
  expect(screen.getByLabelText<HTMLButtonElement>("Remove image").disabled).toBe(true);
  fireEvent.click(screen.getByRole("button", { busy: true }));
  vi.mocked(postText).mockResolvedValueOnce(true);
  end(false);
  fireEvent.click(await screen.findByRole("button", { name: SEND, busy: false }));
  const [first, again, ...others] = vi.mocked(postText).mock.calls;
  expect(again).toEqual(first); // so it isn't posted twice
  expect(others).toEqual([]);
  await waitFor(() => expect(remove).toHaveBeenCalledWith(PATH));
  expect(screen.queryByText("EXIF STRIPPED")).toBeNull();
});

test("the panel with the GIFs is closed by whoever writes, and doesn't come back with the next post", async () => {
  const end = holdPost();
  await renderScreen(composer);
  const written = field(); // the panel has a field of its own
  await userEvent.click(written);
  await userEvent.click(screen.getByRole("button", { name: "GIF / sticker" }));
  screen.getByRole("tablist");
  await userEvent.type(written, "Hi");
  fireEvent.click(screen.getByRole("button", { name: SEND }));
  end(true);
  await waitFor(() => expect(written.value).toBe(""));
  expect(screen.queryByRole("tablist")).toBeNull();
});

test("a picture that was never sent goes with the page", async () => {
  const leave = await attachAndPress();
  leave();
  expect(remove).toHaveBeenCalledWith(PATH);
  render(composer, { wrapper: Phone });
  expect(screen.queryByText("EXIF STRIPPED")).toBeNull();
});

test("the picture of a scheduled post stays", async () => {
  let end = () => {};
  vi.mocked(postLater).mockReturnValueOnce(
    new Promise((resolve) => {
      end = resolve;
    }),
  );
  const leave = await attachAndPress("Schedule post", "Confirm scheduling");
  leave();
  end();
  render(null, { wrapper: Phone }); // where its alert shows
  await screen.findByText("Post scheduled");
  expect(remove).not.toHaveBeenCalledWith(PATH);
});
