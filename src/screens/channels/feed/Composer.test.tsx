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

/** The next one is on its way until the function that this gives is called. */
function holdPost(): () => void {
  let end = () => {};
  vi.mocked(postText).mockReturnValueOnce(
    new Promise((resolve) => {
      end = () => resolve(true);
    }),
  );
  return () => end();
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
  fireEvent.click(screen.getByRole("button", { name: "Send — long-press to schedule" }));
  leave();
  render(composer, { wrapper: Phone });
  expect(field().value).toBe("Meeting at six");
  fireEvent.click(screen.getByRole("button", { name: "Send — long-press to schedule" }));
  const [first, again] = vi.mocked(postText).mock.calls;
  expect(again).toEqual(first); // so it isn't posted twice
  end();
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
    fireEvent.click(screen.getByRole("button", { name: "Send — long-press to schedule" }));
    if (isLeft) {
      unmount();
      render(composer, { wrapper: Phone });
    }
    await write();
    end();
    await waitFor(() => expect(screen.queryByRole("button", { busy: true })).toBeNull());
    await waitFor(() => expect(useMessages.getState().drafts.channel).toBe(left));
    expect(field().value).toBe(left);
    cleanup();
    await useMessages.getState().saveDraft("channel", "");
  }
});

test("a picture that is being posted outlasts the feed", async () => {
  let fail = () => {};
  vi.mocked(postText).mockReturnValueOnce(
    new Promise((resolve) => {
      fail = () => resolve(false);
    }),
  );
  const leave = await attachAndPress("Send — long-press to schedule");
  leave();
  expect(remove).not.toHaveBeenCalledWith(PATH);
  fail();
  await waitFor(() => expect(remove).toHaveBeenCalledWith(PATH));
});

test("that of a scheduled post stays", async () => {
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
