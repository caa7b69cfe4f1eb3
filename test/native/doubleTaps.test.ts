/*
 * Taps on what closes something and, a moment later, on what lay below it, then compares the place
 * in the app before and after that second tap. Each case does so twice, the second time with the
 * app busy during the first tap. A later, slower tap must then work. All cases share one app and
 * one contact.
 */
import { setTimeout as pause } from "node:timers/promises";
import { beforeAll, expect, test } from "vitest";
import type { themedAlert } from "@/components/themedAlert";
import type { createIdentity } from "@/crypto/identity";
import type { useNavigation } from "@/shell/navigation";
import type { ShellRoute } from "@/shell/routes";
import type { useCall } from "@/store/call";
import type { useContacts } from "@/store/contacts";
import type { useIdentity } from "@/store/identity";
import type { Contact } from "@/types/contact";
import { until } from "../phones/until";
import type { AndroidApp } from "./phone";
import { startOnline, takeIdentity } from "./started";

/** Whoever taps twice on what closes something hits what lay below it. */

let app: AndroidApp;
let emil: Contact;

beforeAll(async () => {
  app = await startOnline();
  await takeIdentity(app);
  const { orvelId, publicKeyB64 } = app.inApp<typeof createIdentity>("createIdentity")("self");
  const { addFromQR } = app.inApp<typeof useContacts>("useContacts").getState();
  emil = (await addFromQR(orvelId, publicKeyB64, "Emil")).contact;
});

const open = (...stack: ShellRoute[]): void =>
  app.inApp<typeof useNavigation>("useNavigation").setState({ stack });
/** What a tap can change. */
function place(): string {
  const { stack } = app.inApp<typeof useNavigation>("useNavigation").getState();
  const { status, minimized } = app.inApp<typeof useCall>("useCall").getState();
  const isPictureOpen = app.words().includes("Close image viewer");
  const open = [isPictureOpen && "picture", minimized && "small call"];
  // What isn't open is joined as "false", which does no harm, as these strings are only compared.
  // A chat with a minimised call gives "chat in-call false small call".
  return [...stack.map(({ name }) => name), status, ...open].join(" ");
}
/** More than the second tap of the double tap that opened something takes. */
const SETTLED_MS = 500;

async function tap(text: string): Promise<void> {
  await until(() => app.words().includes(text));
  // The text may have appeared through a tap just now. The pause keeps this one from counting as
  // the second half of a double tap.
  await pause(SETTLED_MS);
  app.touch(text);
}

/**
 * One row of the table below. `close` and `below` are found by their words on screen, and `what`
 * goes into the test's title.
 */
interface Closing {
  what: string;
  open: () => unknown;
  close: string;
  /** What a finger meets there afterwards. */
  below: string;
}

const openPicture = async (): Promise<void> => {
  app.inApp<typeof useIdentity>("useIdentity").setState({ avatarImage: "file:///me.jpg" });
  open({ name: "profile" });
  await tap("View photo");
};
const ask = (): void => app.inApp<typeof themedAlert>("themedAlert")("Really?");

const CLOSINGS: Closing[] = [
  {
    what: "a picture",
    open: openPicture,
    close: "Close image viewer",
    below: "Identities & keys",
  },
  {
    what: "a question above it",
    async open() {
      await openPicture();
      // The question must come after the picture, or it wouldn't lie above it.
      await until(() => app.words().includes("Close image viewer"));
      ask();
    },
    close: "OK",
    below: "Close image viewer",
  },
  {
    what: "a chat's search",
    async open() {
      open({ name: "chat", contact: emil });
      await tap("Search messages");
    },
    close: "Close search",
    below: "Video call",
  },
  {
    what: "a page",
    // Both buttons are called "Back". The first tap leaves profile and keys; if the second got
    // through, only profile would be left.
    open: () => open({ name: "profile" }, { name: "keys" }, { name: "blocked" }),
    close: "Back",
    below: "Back",
  },
  {
    what: "a question",
    open() {
      // This is the function above, not the method itself. Without a route it empties the stack.
      open();
      ask();
    },
    close: "OK",
    below: "Emil",
  },
  {
    what: "a call",
    open() {
      open();
      const call = app.inApp<typeof useCall>("useCall").getState();
      call.startOutgoing(emil.orvelId, "call 1", "audio");
      call.setStatus("in-call");
    },
    close: "Minimize call",
    below: "Return to call",
  },
];

test.each(CLOSINGS)("two taps on what closes $what press nothing below it", async (closing) => {
  const { close, below } = closing;
  const begin = async () => {
    await closing.open();
    await until(() => app.words().includes(close));
    await pause(SETTLED_MS);
  };
  await begin();
  app.touch(close);
  await pause(120);
  // Taken after the first tap has worked and before the second, so any difference later comes from
  // the second.
  const closed = place();
  app.touch(below);
  await pause(50);
  expect(place()).toBe(closed);

  await begin();
  app.whileBusy(350, () => app.touch(close));
  await pause(60);
  app.touch(below);
  await pause(50);
  expect(place()).toBe(closed);

  // Shows that the checks above meant something: the same tap, given time, does change the place.
  await tap(below); // which is there
  await until(() => place() !== closed);
  // The call lives in a store that the next case shares, and `open` resets only the stack.
  app.inApp<typeof useCall>("useCall").getState().reset();
});
