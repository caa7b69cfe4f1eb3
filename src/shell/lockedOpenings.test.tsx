/*
 * Checks that slow work which ends after the app was locked opens nothing above the lock or in the
 * decoy. Each entry of OPENINGS begins something in the unlocked app and makes it wait for a
 * promise that the test ends when it likes. The tests differ in when they end it: behind the lock,
 * or once the decoy is open. hasOpened then looks for the texts of windows and for calls that lead
 * out of the app or to the microphone. LINKS does the same for the questions that links ask, with
 * the stack of screens as the measure.
 */
import { act, fireEvent, screen } from "@testing-library/react";
import { type ReactNode, useEffect, useEffectEvent, useState } from "react";
import { Linking } from "react-native";
import { beforeEach, expect, type MockInstance, test, vi } from "vitest";
import { AppText } from "@/components/AppText";
import { AvatarCropModal } from "@/components/AvatarCropModal";
import { BottomSheet } from "@/components/BottomSheet";
import { Modal } from "@/components/Modal";
import { OverlayModal } from "@/components/OverlayModal";
import { createIdentity, releaseIdentity } from "@/crypto/identity";
import { saveGroup } from "@/db/local";
import { encodeIdentityLink } from "@/net/inviteLinks";
import { takePress } from "@/notifications/push/presses";
import { files } from "@/platform/files";
import { canOpenFiles, openDocument, openFile } from "@/platform/openFile";
import { pickers } from "@/platform/pickers";
import { forgetPicking } from "@/platform/pickers/picking";
import { pause } from "@/platform/time/pause";
import { webrtc } from "@/platform/webrtc";
import { Bubble } from "@/screens/chats/bubble/Bubble";
import { openAttachment } from "@/screens/chats/bubble/openAttachment";
import { CodeScanner } from "@/screens/contacts/CodeScanner";
import { reportByMail } from "@/screens/contacts/detail/reportByMail";
import { PinSheet } from "@/screens/lock/config/PinSheet";
import { useTrimming } from "@/screens/media/trim/trimVideo";
import { useAttachPickers } from "@/screens/media/useAttachPickers";
import { shareExported } from "@/screens/settings/backup/shareExported";
import { ScannerWindow } from "@/screens/settings/ScannerWindow";
import { setLoggedIn, setRelaySocket } from "@/socket/relaySocket";
import { useActiveCalls } from "@/store/activeCalls";
import { useChannels } from "@/store/channels";
import { useContacts } from "@/store/contacts";
import { useGroupCall } from "@/store/groupCall";
import { rememberShownData } from "@/store/shownData";
import { VAULT_DARK as t } from "@/theme";
import type { Contact } from "@/types/contact";
import type { Message } from "@/types/message";
import { buildInviteLink } from "@/utils/channelInvite";
import { holdCode, openCameras } from "../../test/fakeCamera";
import { FakeSocket } from "../../test/fakeSocket";
import { DECOY_PIN, leaveAndReturn, PIN, renderLocked, unlock } from "../../test/lockedShell";
import { openLink } from "./links";
import { push, useNavigation } from "./navigation";
import { SCREENS } from "./screens";

vi.mock("@/platform/openFile", () => ({
  canOpenFiles: vi.fn(),
  openDocument: vi.fn(async () => {}),
  openFile: vi.fn(async () => {}),
}));
vi.mock("@/platform/videoTrim", async (original) => ({
  ...(await original<object>()),
  // Never settles, so no test depends on a real film being read.
  videoDurationS: () => new Promise(() => {}),
}));
const openURL = vi.spyOn(Linking, "openURL").mockResolvedValue(undefined);
/**
 * The call alone counts as an opening. Its promise stays open, so no stream is needed.
 */
const capture = vi.spyOn(webrtc, "capture").mockReturnValue(new Promise(() => {}));

const OPENED = "It has opened";
const SAVE_FILM = "Save";
const NOT_ADDED = "Could not add";
/**
 * True as soon as one of the texts is on the screen or one of the spies was called. queryAllByText
 * is used because several windows may show the same text, with which queryByText would throw.
 */
const hasOpened = (): boolean =>
  [OPENED, SAVE_FILM, NOT_ADDED].some((text) => screen.queryAllByText(text).length > 0) ||
  [openDocument, openFile, openURL, capture].some((open) => vi.mocked(open).mock.calls.length > 0);

const BEN = "ABC-DEFG-HJKM";
const GROUP_ID = "group_1";
const INVITE = buildInviteLink({
  channelId: "AAAAAAAAAAAAAAAAAAAAAA==",
  channelEd25519Pub: new Uint8Array(32),
  capability: new Uint8Array(32),
  approvalGated: false,
});
const linkToSomebody = (): string => {
  const somebody = createIdentity("self");
  releaseIdentity(somebody);
  return encodeIdentityLink(somebody);
};
const nothing = () => {};

beforeEach(async () => {
  // Forgets the calls but keeps what the mocks do, so hasOpened starts at false and capture still
  // never settles.
  vi.clearAllMocks();
  holdCode("a code");
  useGroupCall.getState().reset();
  // The request is kept in a store that outlives the test, so one left open has to be finished
  // here.
  useTrimming.getState().request?.finish(null);
  forgetPicking();
  await renderLocked(async ({ orvelId }) => {
    await saveGroup({ id: GROUP_ID, name: "Friends", members: [orvelId, BEN], createdAt: 1 });
    setRelaySocket(new FakeSocket("", {}).asSocket());
    setLoggedIn(true);
    const call = { callId: "call", groupId: GROUP_ID, initiator: BEN, participants: [BEN] };
    // The same ID as in the press of "a group's call" below, which needs a call to join.
    useActiveCalls.getState().upsert({ ...call, lastHeartbeat: Date.now() });
  });
  // Every test begins in the unlocked app, as the work has to start before the lock comes.
  await unlock(PIN);
});

/**
 * Starts something that must not open before the given promise is done. If it returns a promise,
 * start waits for that too.
 */
type Begin = (work: Promise<void>) => unknown;

interface WorkingProps {
  work: Promise<void>;
  draw: (isDone: boolean) => ReactNode;
}

function Working({ work, draw }: WorkingProps) {
  const [isDone, setDone] = useState(false);
  // void keeps the promise from being returned, since React would take it for the effect's
  // cleanup.
  useEffect(() => void work.then(() => setDone(true)), [work]);
  return draw(isDone);
}

const onScreen =
  (draw: WorkingProps["draw"]): Begin =>
  (work) => {
    // Puts the drawing in place of a real screen, so that it stands in the shell's own stack,
    // under the lock like any other.
    vi.spyOn(SCREENS, "blocked").mockImplementation(() => <Working work={work} draw={draw} />);
    act(() => push({ name: "blocked" }));
  };

function Scanner() {
  const [isRead, setRead] = useState(false);
  if (isRead) return <AppText t={t}>{OPENED}</AppText>;
  // Opens only when the camera gives a code, so it proves that the camera was read and not just
  // shown.
  return <CodeScanner size={240} onCode={() => setRead(true)} />;
}

function Film() {
  const ignored = { onBack: nothing, onMultipleImages: nothing };
  const { pick } = useAttachPickers({ chatId: BEN, ...ignored });
  // An effect event may be left out of the dependencies, so the film is chosen once and not with
  // each drawing.
  const choose = useEffectEvent(pick.video);
  useEffect(() => void choose(), []);
  return null;
}

/** What the user waits for, and when it opens if the app is locked meanwhile. */
const OPENINGS: [string, "unlocked" | "asked for again", Begin][] = [
  [
    "whatever window a screen has",
    "unlocked",
    onScreen((visible) => (
      <>
        <Modal visible={visible}>
          <AppText t={t}>{OPENED}</AppText>
        </Modal>
        <OverlayModal visible={visible} onClose={nothing}>
          <AppText t={t}>{OPENED}</AppText>
        </OverlayModal>
        <BottomSheet t={t} visible={visible} title={OPENED} onClose={nothing}>
          {null}
        </BottomSheet>
        <ScannerWindow visible={visible} title={OPENED} onClose={nothing}>
          {null}
        </ScannerWindow>
        <PinSheet visible={visible} title={OPENED} onClose={nothing} onSet={nothing} />
        <AvatarCropModal
          t={t}
          visible={visible}
          title={OPENED}
          imageWidth={1}
          imageHeight={1}
          onConfirm={nothing}
          onCancel={nothing}
        />
      </>
    )),
  ],
  ["what the camera reads", "unlocked", onScreen((isDone) => (isDone ? <Scanner /> : null))],
  [
    "a film that is to be cut",
    "unlocked",
    (work) => {
      // The picker gives its film only when the work is done, which may be behind the lock.
      const film = work.then(() => ({ uri: "file:///film.mp4" }));
      vi.spyOn(pickers, "pickVideo").mockReturnValueOnce(film);
      onScreen(() => <Film />)(work);
      forgetPicking(); // it's being copied for long
    },
  ],
  [
    "what became of a person from a card",
    "unlocked",
    async (work) => {
      const add = vi.spyOn(useContacts.getState(), "addByOrvelId");
      // Fails only after the work is done, so what has to wait for the PIN here is the message
      // "Could not add".
      add.mockReturnValueOnce(work.then(() => Promise.reject(new Error("offline"))));
      const m = {
        id: "1",
        chatId: BEN,
        direction: "in",
        body: `[contact:Carla:${BEN}]`,
      } as Message;
      const taps = { onQuotePress: nothing, onLongPress: nothing, onImagePress: nothing };
      onScreen(() => <Bubble t={t} ground={t} m={m} online mayFetch {...taps} />)(work);
      fireEvent.click(await screen.findByRole("button", { name: "ADD CONTACT" }));
    },
  ],
  [
    "a document",
    "asked for again",
    async (work) => {
      const uri = `${files.documentDirectory}plan.pdf`;
      await files.writeBytes(uri, new Uint8Array(1));
      // The copy is what takes long here; the document can be opened only once it's there.
      vi.spyOn(files, "copy").mockReturnValueOnce(work);
      void openAttachment(uri, "plan.pdf", true);
    },
  ],
  [
    "a file for other apps",
    "unlocked",
    async (work) => {
      const uri = `${files.cacheDirectory}texts.json`;
      await files.writeBytes(uri, new Uint8Array(1));
      // The question whether files can be opened is answered late, so the lock comes in the middle
      // of the export.
      vi.mocked(canOpenFiles).mockReturnValueOnce(work.then(() => true));
      const texts = { mimeType: "text/plain", title: "", doneTitle: "" };
      shareExported({ uri, name: "texts.json", unread: [] }, texts).catch(() => {});
    },
  ],
  [
    "a mail",
    "asked for again",
    (work) => {
      // Taken before the work, while the user's own data is shown. Taken afterwards, it would
      // remember the lock or the decoy instead and couldn't tell that anything had changed.
      const isStillShown = rememberShownData();
      void work.then(() => reportByMail({ orvelId: BEN } as Contact, isStillShown));
    },
  ],
  [
    "a group's call",
    "unlocked",
    (work) => {
      const data = { type: "group_call_channel", groupId: GROUP_ID, callId: "call", isGroup: true };
      // The press itself comes late, so in the first test it arrives when the lock is already up.
      void work.then(() => takePress({ notificationId: "1", data, button: null }));
    },
  ],
];

/** Gives what ends the work. */
async function start(begin: Begin): Promise<() => Promise<void>> {
  let end = () => {};
  // The promise's function runs at once, so end is already the real resolve when begin gets the
  // work. Awaiting begin makes sure that a click or a written file inside it is done before the
  // app is left.
  await begin(
    new Promise((resolve) => {
      end = resolve;
    }),
  );
  // Within act, so that the drawings which follow from the end of the work are done before the
  // test goes on.
  return () => act(async () => end());
}

async function expectNothing(): Promise<void> {
  await act(() => pause(100));
  // Polled because a camera may take a moment to close. An open one would count as reading behind
  // the lock, even without a code.
  await expect.poll(openCameras).toBe(0);
  expect(hasOpened()).toBe(false);
}

test.each(OPENINGS)("%s doesn't open above the lock, but once it's %s", async (_, when, begin) => {
  const end = await start(begin);
  await leaveAndReturn();
  // The work ends while the lock is up, which is the moment when it would open above it.
  await end();
  await expectNothing();
  await unlock(PIN);
  // These are dropped for good, so the PIN alone brings nothing back. A second start, whose work
  // is ended at once, shows that they do open when nobody locks the app meanwhile.
  if (when === "asked for again") {
    await expectNothing();
    await (await start(begin))();
  }
  await expect.poll(hasOpened).toBe(true);
  // Closes a message that is left, such as the one about the person who couldn't be added, before
  // the next test.
  for (const answer of screen.queryAllByRole("button", { name: "OK" })) fireEvent.click(answer);
});

test.each(OPENINGS)("%s doesn't open in the decoy", async (_what, _when, begin) => {
  const end = await start(begin);
  await leaveAndReturn();
  await unlock(DECOY_PIN);
  // Other than above, the work ends only after the decoy is open. Nothing may open there, not even
  // what would have come after the PIN.
  await end();
  await expectNothing();
});

/**
 * A name for the test, the link, the button that says yes, and a function that makes the store's
 * answer wait for the work and gives the spy on it.
 */
const LINKS: [string, () => string, string, (work: Promise<void>) => MockInstance][] = [
  [
    "a channel",
    () => INVITE,
    "Join",
    (work) => {
      const joined = work.then(() => ({ ok: true, channelId: "channel" }) as const);
      // Only the next call is replaced; after that the store's own function runs again.
      return vi.spyOn(useChannels.getState(), "joinViaInvite").mockReturnValueOnce(joined);
    },
  ],
  [
    "a person",
    linkToSomebody,
    "Add",
    (work) => {
      const added = work.then(
        () => ({ kind: "added", contact: { orvelId: BEN } as Contact }) as const,
      );
      return vi.spyOn(useContacts.getState(), "addFromLink").mockReturnValueOnce(added);
    },
  ],
];

test.each(LINKS)(
  "%s that a link has led to doesn't open in the decoy",
  async (_, makeLink, yes, wait) => {
    const end = await start(async (work) => {
      const waiting = wait(work);
      await act(() => openLink(makeLink()));
      fireEvent.click(screen.getByRole("button", { name: yes }));
      // The join or the adding must have begun before the app is left. Otherwise the test could
      // pass only because the click had done nothing.
      await vi.waitFor(() => expect(waiting).toHaveBeenCalled());
    });
    await leaveAndReturn();
    await unlock(DECOY_PIN);
    await end();
    // The answer comes as a success, yet no screen is pushed. For a person, add stops at
    // isStillShown, which was taken before the lock.
    expect(useNavigation.getState().stack).toEqual([]);
  },
);
