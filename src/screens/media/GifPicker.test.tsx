/*
 * Renders the picker with `relayFetch` replaced, so that a test decides what a GIF request gets
 * back, and when. The replacement passes addresses with `/proxy/gif` on to `asked` and throws for
 * others. An answer has to be queued before the step that sets off its request, since `asked` is
 * reset before each test and has no answer by default.
 */
import { fireEvent, screen, waitFor } from "@testing-library/react";
import { beforeEach, expect, test, vi } from "vitest";
import type { relayFetch } from "@/net/relayFetch";
import { renderScreen } from "../../../test/renderScreen";
import { GifPicker } from "./GifPicker";

type Answer = Awaited<ReturnType<typeof relayFetch>>;
/**
 * `vi.mock` is moved above the imports, so what its factory refers to has to be hoisted with it.
 */
const asked = vi.hoisted(() => vi.fn<(url: string) => Promise<Answer>>());
vi.mock("@/net/relayFetch", async (original) => ({
  ...(await original<object>()),
  awaitTorFor: async () => {},
  relayFetch: async (url: string) => {
    if (!url.includes("/proxy/gif")) throw new Error("no network");
    return asked(url);
  },
}));

const HOST = `http://${"a".repeat(56)}.onion`;
const answerOf = (status: number, ...names: string[]) =>
  ({
    status,
    ok: status === 200,
    json: async () => ({
      results: names.map((name) => ({
        id: name,
        media_formats: { tinygif: { url: `${HOST}/${name}.gif`, dims: [200, 100] } },
      })),
    }),
  }) as Answer;

// `void` matters: `mockReset` returns the mock, and Vitest would call a function returned from
// `beforeEach` as a cleanup.
beforeEach(() => void asked.mockReset());

const open = async () => {
  const onSelectGif = vi.fn();
  await renderScreen(
    <GifPicker visible onClose={() => {}} onSelectGif={onSelectGif} onSelectSticker={() => {}} />,
  );
  return onSelectGif;
};

test("the newest search wins, however late the others answer", async () => {
  let answerLate = (_: Answer) => {};
  // The first request stays open until `answerLate` is called, which is after the second one has
  // been answered and drawn.
  asked.mockReturnValueOnce(new Promise((resolve) => (answerLate = resolve)));
  const onSelectGif = await open();
  await waitFor(() => expect(asked).toHaveBeenCalledOnce());
  asked.mockResolvedValueOnce(answerOf(200, "cat"));
  fireEvent.change(screen.getByLabelText("Search GIFs"), { target: { value: " cat " } });
  await screen.findByLabelText("Select GIF");
  // The blanks around the word go out as typed, encoded as `%20`.
  expect(asked.mock.lastCall?.[0]).toMatch(/\/proxy\/gif\?q=%20cat%20$/);
  answerLate(answerOf(200, "old", "older"));
  // Gives the late answer time to do harm. Had it replaced the list, its two GIFs would make
  // `getByLabelText` below throw, as that accepts a single match.
  await new Promise((resolve) => setTimeout(resolve, 50));
  fireEvent.click(screen.getByLabelText("Select GIF"));
  expect(onSelectGif).toHaveBeenCalledExactlyOnceWith(`${HOST}/cat.gif`);
});

test("a relay without GIFs is asked again by hand", async () => {
  asked.mockResolvedValueOnce(answerOf(503));
  await open();
  await screen.findByText("GIFs not available");
  asked.mockResolvedValueOnce(answerOf(200, "hello"));
  fireEvent.click(screen.getByRole("button", { name: "Retry loading GIFs" }));
  await screen.findByLabelText("Select GIF");
});
