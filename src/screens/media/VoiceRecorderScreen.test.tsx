/*
 * Drives the voice recorder page in a browser with a fake microphone, and checks what the user
 * reads, what `onSend` receives, which files remain and whether the microphone is on. The page
 * tests press buttons by name and wait for a text such as "00:01" to know how far the recording
 * has come. The fault, both call stores and the files in the cache directory outlive a test, so
 * they are reset after each one. The last test leaves the page out and works on the recording lock
 * itself.
 */
import { act, fireEvent, screen, waitFor } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { type Detour, setFault } from "@/platform/faults";
import { files } from "@/platform/files";
import { recorder } from "@/platform/recorder";
import { useCall } from "@/store/call";
import { useGroupCall } from "@/store/groupCall";
import { Coverable, cover } from "../../../test/cover";
import { microphone } from "../../../test/fakeMicrophone";
import { renderScreen } from "../../../test/renderScreen";
import { VoiceRecorderScreen } from "./VoiceRecorderScreen";
import { acquireRecording, finishRecording, releaseRecording } from "./voice/recordingLock";

/**
 * For giving something unwanted the time to happen, where there is no sign to wait for.
 */
const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
const press = async (name: string) => userEvent.click(await screen.findByRole("button", { name })); // a browser plays for real ones only
/**
 * Gives bare names, so the cache directory has to be put before them to reach a file.
 */
const recordings = async () =>
  (await files.list(files.cacheDirectory)).filter((name) => name.startsWith("recording-"));

afterEach(async () => {
  // Null takes the detour away again, so that later tests are asked for access in the usual way.
  setFault("recorder.requestAccess", null);
  useCall.getState().reset();
  useGroupCall.getState().reset();
  for (const name of await recordings()) await files.remove(files.cacheDirectory + name);
});

test("a recording is an MPEG-4 file that plays, and can be sent until somebody takes it", async () => {
  // The first call is refused and the second accepted. A third would get undefined, which the page
  // counts as accepted too.
  const answers = [false, true];
  const onSend = vi.fn((_uri: string, _durationMs: number) => answers.shift());
  const { unmount } = await renderScreen(<VoiceRecorderScreen onBack={() => {}} onSend={onSend} />);
  await press("Record voice note");
  await screen.findByText("00:01");
  await press("Stop recording");
  await press("Play");
  expect(microphone.isOn()).toBe(false);
  await screen.findByText("Playing…");
  await screen.findByText("Send"); // it has ended by itself

  // Three presses make two calls: false leaves the recording to be sent again, true gives it away,
  // and the last press finds nothing to send.
  for (let i = 0; i < 3; i++) await press("Send");
  expect(onSend).toHaveBeenCalledTimes(2);
  // Without a call the defaults apply, and the length of 0 fails the next check.
  const [uri = "", durationMs = 0] = onSend.mock.lastCall ?? [];
  expect(durationMs).toBeGreaterThan(1_000);
  unmount();
  // Time for the closed page to delete the file, which it must not do: the file now belongs to
  // whoever took it.
  await pause(100);
  // An MPEG-4 file begins with the length of its first box in four bytes, followed by the four
  // letters of its type. Hence four bytes are read from offset 4.
  expect(new TextDecoder().decode(await files.readBytes(uri, 4, 4))).toBe("ftyp");
});

// Covers two ways of closing the page: with a finished recording that nobody took, and in the
// middle of recording.
test("the microphone ends with its screen, and nothing of the recording is left", async () => {
  const page = <VoiceRecorderScreen onBack={() => {}} onSend={() => false} />;
  const first = await renderScreen(page);
  await press("Record voice note");
  await screen.findByText("00:01");
  await press("Stop recording");
  await press("Send"); // which is refused
  // A refused recording still belongs to the page, so it has to go with it.
  first.unmount();
  await waitFor(async () => expect(await recordings()).toEqual([]));

  const second = await renderScreen(page);
  await press("Record voice note");
  await screen.findByRole("button", { name: "Stop recording" });
  expect(microphone.isOn()).toBe(true);
  second.unmount();
  await waitFor(() => expect(microphone.isOn()).toBe(false));
  // Read once and without waiting: when the microphone is off, the file should already be gone.
  expect(await recordings()).toEqual([]);
});

test("a recording whose microphone is taken away ends by itself, and keeps its length", async () => {
  const onSend = vi.fn((_uri: string, _durationMs: number) => true);
  await renderScreen(<VoiceRecorderScreen onBack={() => {}} onSend={onSend} />);
  // Taken before the press, while `mostMs` is taken after the microphone has gone. The span
  // therefore encloses the whole recording and is the most it can last.
  const startedAt = performance.now();
  await press("Record voice note");
  await screen.findByText("00:01");
  microphone.takeAway();
  const mostMs = performance.now() - startedAt;
  await screen.findByText(/took the microphone away/);
  // A length that kept running would show here. If the span were 1300 ms and the recording 1200
  // ms, another 500 ms would make 1700 and break the upper limit.
  await pause(500);
  await press("Send");
  const durationMs = onSend.mock.lastCall?.[1] ?? 0;
  expect(durationMs).toBeGreaterThan(1_000);
  expect(durationMs).toBeLessThanOrEqual(mostMs);
});

test("what ends before there was any sound leaves the page as it was; after a while it is told", async () => {
  // Stands in for a recorder that hears nothing: a steady low level, a microphone that is never
  // taken away, and null instead of a file on stopping.
  const starting = vi.spyOn(recorder, "start").mockImplementation(async () => ({
    level: () => -60,
    taken: new Promise(() => {}),
    stop: async () => null,
    discard: async () => {},
  }));
  await renderScreen(<VoiceRecorderScreen onBack={() => {}} onSend={() => {}} />);
  await press("Record voice note");
  // Dispatched directly instead of through `press`, so that the stop follows as soon as the button
  // is there, before a second has passed.
  fireEvent.click(await screen.findByRole("button", { name: "Stop recording" }));
  await screen.findByText("Tap to record");
  expect(screen.queryByRole("alert")).toBeNull();

  await press("Record voice note");
  // This time a second is counted before the stop, so the same null from the recorder has to be
  // told to the user.
  await screen.findByText("00:01");
  await press("Stop recording");
  await screen.findByText("Nothing was recorded.");
  await press("OK");
  await waitFor(() => expect(screen.queryByRole("alert")).toBeNull());
  // The tests below need the real `start` again.
  starting.mockRestore();
});

test("the microphone is off while something covers the page, and what was recorded is there", async () => {
  await renderScreen(
    <Coverable>
      <VoiceRecorderScreen onBack={() => {}} onSend={() => {}} />
    </Coverable>,
  );
  await press("Record voice note");
  await screen.findByText("00:01");
  act(() => cover(true));
  await waitFor(() => expect(microphone.isOn()).toBe(false));
  // The page is uncovered before it is searched. The Send button then shows that the recording was
  // ended and kept, not dropped.
  act(() => cover(false));
  await screen.findByRole("button", { name: "Send" });
});

// The first entry of a row fills the %s in the title, and the second is the action that begins the
// call.
test.each([
  ["a call rings", () => useCall.getState().startIncoming("ben", "1", "audio", "offer")],
  ["the user joins a group's call", () => useGroupCall.getState().startOutgoing("1", "g", "", [])],
])("the microphone is the call's once %s, and what was recorded is there", async (_, begin) => {
  await renderScreen(<VoiceRecorderScreen onBack={() => {}} onSend={() => {}} />);
  await press("Record voice note");
  await screen.findByText("00:01");
  act(begin);
  await waitFor(() => expect(microphone.isOn()).toBe(false));
  await screen.findByRole("button", { name: "Send" });
});

test("a screen that closes while the user is being asked never turns the microphone on", async () => {
  let answer = () => {};
  // The promise runs its function at once, so `answer` already resolves the question by the time
  // the test calls it.
  const question = new Promise<void>((resolve) => {
    answer = resolve;
  });
  // Holds the request back until the question is answered, then lets the real one run, by which
  // time the page is gone.
  const ask: Detour = async (work) => {
    await question;
    return work();
  };
  setFault("recorder.requestAccess", ask);
  const page = await renderScreen(<VoiceRecorderScreen onBack={() => {}} onSend={() => {}} />);
  await press("Record voice note");
  const before = microphone.uses();
  page.unmount();
  answer();
  // Asking for access uses the microphone once. A recording that started after all would count as
  // a second use.
  await waitFor(() => expect(microphone.uses()).toBe(before + 1)); // to ask, and off at once
  // The count is right already, so this leaves time for a late second use before checking again.
  await pause(300);
  expect([microphone.uses(), microphone.isOn()]).toEqual([before + 1, false]);
});

test("whoever records last has the microphone, however close the two begin", async () => {
  // Neither waits for the other, so the second asks while the first is still being set up.
  const [first, second] = await Promise.all([acquireRecording(), acquireRecording()]);
  // The first has lost its place and must learn of it by an error, without turning off the
  // microphone that the second is using.
  await expect(finishRecording(first)).rejects.toThrow("recording_replaced");
  expect(microphone.isOn()).toBe(true);
  await releaseRecording(second);
  expect(microphone.isOn()).toBe(false);
});
