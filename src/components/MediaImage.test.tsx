/*
 * Checks when `MediaImage` loads by itself and when it waits for a tap. The tests steer it from
 * two sides: through the answers of the spied media functions and through the `online` flag of the
 * connection store. The retry button is the sign of a failed or withheld download, an `img` in the
 * document the sign of success.
 */
import { act, fireEvent, render, screen, waitFor } from "@testing-library/react";
import { beforeEach, expect, test, vi } from "vitest";
import {
  type MediaResolution,
  resolveKeptMedia,
  resolveMediaDetailed,
} from "@/crypto/media/openedMedia";
import { pause } from "@/platform/time/pause";
import { useConnection } from "@/store/connection";
import { noteComing } from "@/utils/bringing";
import { pictureOf } from "../../test/pictureOf";
import { MediaImage } from "./MediaImage";

// With `spy` the functions keep their real behaviour until a test gives them an answer.
vi.mock("@/crypto/media/openedMedia", { spy: true });

const open = vi.mocked(resolveMediaDetailed);
const MISSING: MediaResolution = { path: null, state: "unavailable" };
const FOUND: MediaResolution = { path: pictureOf(40, 30), state: "ok" };
const connect = (online: boolean) => act(() => useConnection.setState({ online }));
const isDrawn = () => waitFor(() => expect(document.querySelector("img")).not.toBeNull());

beforeEach(() => {
  // Each test starts online and with nothing to be found, whatever the one before has set.
  open.mockReset().mockResolvedValue(MISSING);
  useConnection.setState({ online: true });
});

test("a picture that wasn't loaded says so, and comes when somebody taps it", async () => {
  render(<MediaImage uri="blob:a:b:c" accent="red" />);
  const notice = await screen.findByRole("button", { name: "Not loaded · tap to retry" });
  // Changed only once the notice is there, so the first attempt has surely failed.
  open.mockResolvedValue(FOUND);
  fireEvent.click(notice);
  await isDrawn();
});

test("another relay than ours is asked for it only once somebody taps it", async () => {
  const elsewhere = `blob:a:b:c:token:${"a".repeat(56)}.onion`;
  open.mockResolvedValue(FOUND);
  render(<MediaImage uri={elsewhere} accent="red" />);
  const notice = await screen.findByRole("button", { name: "Not loaded · tap to retry" });
  // For a plain reference this would start the download again; here it must not.
  connect(false);
  connect(true);
  // That something doesn't happen shows only after a while: a call begun by mistake gets time to
  // appear.
  await act(() => pause(50));
  expect(open).not.toHaveBeenCalled();
  fireEvent.click(notice);
  await isDrawn();
});

test("what is on its way for long needs no tap once it is here", async () => {
  const elsewhere = `blob:a:b:d:token:${"a".repeat(56)}.onion`;
  // The first look finds nothing; the second answer is queued below, just before the arrival is
  // announced.
  const look = vi.mocked(resolveKeptMedia).mockResolvedValueOnce(MISSING);
  let arrive = () => {};
  noteComing(elsewhere, new Promise<void>((resolve) => (arrive = resolve)));
  render(<MediaImage uri={elsewhere} accent="red" />);
  await screen.findByRole("button");
  look.mockResolvedValueOnce(FOUND);
  arrive();
  await isDrawn();
});

test("it comes by itself when the connection is back", async () => {
  render(<MediaImage uri="blob:a:b:c" accent="red" />);
  await screen.findByRole("button");
  connect(false);
  // Set while offline, so only an attempt made after the connection is back can find it.
  open.mockResolvedValue(FOUND);
  connect(true);
  await isDrawn();
});

test("a download that began without a connection begins again with one", async () => {
  useConnection.setState({ online: false });
  let fail = () => {};
  // The first attempt hangs until `fail` is called; those after it succeed.
  open.mockReturnValueOnce(
    new Promise((resolve) => {
      fail = () => resolve(MISSING);
    }),
  );
  open.mockResolvedValue(FOUND);
  render(<MediaImage uri="blob:a:b:c" accent="red" />);
  // The order matters: the connection returns while the first attempt still runs, and only then
  // does that attempt fail. No later change of the connection could start the second one.
  connect(true);
  fail();
  await isDrawn();
});
