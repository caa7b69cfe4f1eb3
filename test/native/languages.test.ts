/*
 * Walks one started app through its pages, states and overlays and gathers the texts that the word
 * finder calls foreign to the chosen language. A test brings the app into a state, the looks add
 * what stays foreign to a shared map, and the test ends by expecting that map to be empty. The
 * tests share the app and have to run in order: the first needs it without a profile, and the
 * second fills the profile and sets the places that later ones go to.
 */
import { readdirSync, readFileSync } from "node:fs";
import { setTimeout as pause } from "node:timers/promises";
import { beforeAll, beforeEach, expect, test } from "vitest";
import type { forgetHeldAlerts, holdAlerts, releaseAlerts } from "@/components/themedAlert";
import type { i18n as translator } from "@/i18n/translator";
import type { useNavigation } from "@/shell/navigation";
import type { RouteName } from "@/shell/routes";
import type { SCREENS } from "@/shell/screens";
import type { underWipingScreen } from "@/shell/wiping";
import type { useAppVersion } from "@/store/appVersion";
import type { useCall } from "@/store/call";
import type { useConnection } from "@/store/connection";
import type { useContacts } from "@/store/contacts";
import type { useGroupCall } from "@/store/groupCall";
import type { useMessages } from "@/store/messages";
import type { usePreferences } from "@/store/preferences";
import { type Locale, SUPPORTED_LOCALES } from "@/types/locale";
import { DELIVERY_STATUSES, type Message } from "@/types/message";
import { createWordFinder } from "./foreignWords";
import type { AndroidApp } from "./phone";
import { fillProfile } from "./profile";
import { shows, startOnline } from "./started";

/** Whatever a person sees or hears is in the language that they have chosen. */

const OPENS_MS = 150;
const SETTLES_MS = 30;
/** A busy machine draws late. */
const SECOND_LOOKS_MS = [100, 400, 1500];

let app: AndroidApp;
let i18n: typeof translator;
let finder: ReturnType<typeof createWordFinder>;
/** Foreign texts, with where they first stood. */
const found = new Map<string, string>();

beforeAll(async () => {
  app = await startOnline();
  i18n = app.inApp<typeof translator>("i18n");
  finder = createWordFinder(app);
});
beforeEach(() => found.clear());

/**
 * The first place wins. A text met again on another page or in another language keeps its entry,
 * so a failure lists it once.
 */
function note(texts: readonly string[], place: string): void {
  for (const text of texts) {
    if (!found.has(text)) found.set(text, `${place}, in ${i18n.language}`);
  }
}

/**
 * A text counts if it is foreign at the first look and still there at all three later ones, after
 * 100 + 400 + 1500 = 2000 ms in all. A page without such texts costs no wait, and neither does a
 * text that has been noted before.
 */
async function look(place: string): Promise<void> {
  const unknown = () => finder.foreignOf(app.words()).filter((text) => !found.has(text));
  let texts = unknown();
  for (const waitMs of SECOND_LOOKS_MS) {
    if (texts.length === 0) return;
    await pause(waitMs);
    const still = unknown();
    // This can only shorten the list: what turns up during a wait isn't taken in, and what was
    // gone at one look is dropped for good.
    texts = texts.filter((text) => still.includes(text));
  }
  note(texts, place);
}

async function speak(language: Locale): Promise<void> {
  await finder.speak(language);
  await pause(SETTLES_MS);
}

/**
 * Leaves the app in the last of the locales, so whatever asks i18n for a text afterwards gets it
 * in that one.
 */
async function lookInEachLanguage(place: string): Promise<void> {
  for (const language of SUPPORTED_LOCALES) {
    await speak(language);
    await look(place);
  }
}

test("the first run", async () => {
  await speak("en");
  for (const step of ["generateBtn", "continueBtn", "skipNickname"]) {
    // A function, because the label is needed in two languages: in the current one to wait for the
    // page, and in the last locale to press the button after the round.
    const button = () => i18n.t(`onboarding.${step}`);
    await shows(app, button());
    await lookInEachLanguage(`the page with ${step}`);
    app.press(button());
  }
  await shows(app, i18n.t("home.addFirstContact"));
  await lookInEachLanguage("the empty list of chats");
  expect(Object.fromEntries(found)).toEqual({});
});

/**
 * Set by the second test and read by later ones, which therefore can't run without it.
 */
let places: Record<string, Partial<NavigationState>>;

test("every tab and every screen", async () => {
  const routeTo = await fillProfile(app);
  // Names and contents that the profile brings along are the same in all languages and would
  // otherwise be reported as foreign.
  finder.know("Ben Chess News Carla Hello Hi Gone report.pdf urgente multisig audit", stickers());
  const routes = Object.keys(app.inApp<typeof SCREENS>("SCREENS")) as RouteName[];
  // The three tabs come with an empty stack. A screen comes as a stack of one page and names no
  // tab, so it opens over the tab that was shown before it.
  places = {
    ...{ home: { tab: "home", stack: [] }, groups: { tab: "groups", stack: [] } },
    ...{ settings: { tab: "settings", stack: [] } },
    ...Object.fromEntries(routes.map((name) => [name, { stack: [routeTo(name)] }])),
  };
  for (const [name, place] of Object.entries(places)) {
    goTo(place);
    await pause(OPENS_MS);
    await lookInEachLanguage(name);
  }
  expect(Object.fromEntries(found)).toEqual({});
});

/** Each shows, or says, something of its own beside its words. */
const STATES: readonly Partial<Message>[] = [
  ...DELIVERY_STATUSES.map((deliveryStatus) => ({ direction: "out", deliveryStatus }) as const),
  { starred: true, pinned: true, reactions: { "👍": ["a", "b"] } },
  { type: "image", mediaUri: "blob:gone:key:nonce" },
];

test("how far messages have come, and what has become of them", async () => {
  const [ben] = app.inApp<typeof useContacts>("useContacts").getState().contacts;
  const { append } = app.inApp<typeof useMessages>("useMessages").getState();
  goTo(places.chat ?? {});
  for (const [index, state] of STATES.entries()) {
    // An id of its own for each state, "state 0", "state 1" and so on, keeps the messages apart in
    // the one chat.
    const message = { id: `state ${index}`, chatId: ben?.orvelId ?? "", createdAt: Date.now() };
    // The state is spread last, so the delivery states turn the message into an outgoing one,
    // while the others stay incoming.
    await append({ direction: "in", body: "Hi", ...message, ...state });
    await lookInEachLanguage(`a chat with ${JSON.stringify(state)}`);
  }
  expect(Object.fromEntries(found)).toEqual({});
});

test("what lies over them", async () => {
  const { inApp } = app;
  await inApp<typeof usePreferences>("usePreferences").getState().set("appLockEnabled", false);
  goTo({ tab: "home", stack: [] });
  const { setState: setVersion } = inApp<typeof useAppVersion>("useAppVersion");
  setVersion({ minVersion: "99.0.0" });
  await lookInEachLanguage("an update that is needed");
  setVersion({ minVersion: null });

  const call = inApp<typeof useCall>("useCall").getState();
  call.startIncoming("ABC-DEFG-HJKM", "call", "video", "");
  await lookInEachLanguage("a call that rings");
  const groupCall = inApp<typeof useGroupCall>("useGroupCall");
  // The stream of the group call serves as both streams of this call, so no new one has to be
  // made.
  const { localStream } = groupCall.getState();
  call.setStreams(localStream, localStream);
  call.setStatus("in-call");
  await lookInEachLanguage("a call");
  call.setMinimized(true);
  await lookInEachLanguage("the bar of a call");
  call.reset();

  groupCall.setState({ status: "idle" }); // nobody is told of it during a call
  const { setOnline } = inApp<typeof useConnection>("useConnection").getState();
  setOnline(false);
  await shows(app, i18n.t("networkError.title"));
  await lookInEachLanguage("no connection");
  setOnline(true);
  groupCall.setState({ status: "in-call" });

  let end = () => {};
  const wiping = new Promise<void>((resolve) => {
    // The executor runs at once, so end is already the real resolver when the wipe begins.
    end = resolve;
  });
  // Not awaited: the wipe lasts until end is called further down, and waiting for it here would
  // never finish.
  void inApp<typeof underWipingScreen>("underWipingScreen")(() => wiping);
  await lookInEachLanguage("a wipe");
  end();

  app.emit("appStateDidChange", { app_state: "background" });
  await lookInEachLanguage("the cover in the list of recent apps");
  // Back to the foreground, as the next test works with the same app.
  app.emit("appStateDidChange", { app_state: "active" });
  expect(Object.fromEntries(found)).toEqual({});
});

// Presses buttons one by one and starts each round anew from the place, because a press may have
// led anywhere. A place is done when it has no label left that hasn't been pressed. The set of
// labels spans all places, so a button that many pages share is pressed once.
test("what the buttons open", async () => {
  const language = "it"; // none of the texts that were once the same everywhere was Italian
  // Labels that differ only in their digits count as one: "Image 1" and "Image 2" both become
  // "Image ".
  const withoutNumbers = (label: string) => label.replace(/\d+/g, "");
  const pressed = new Set<string>();
  for (const [name, place] of Object.entries(places)) {
    for (;;) {
      closeAlerts();
      // By way of the home page, so that the place is opened afresh even if the last round ended
      // on it.
      goTo({ tab: "home", stack: [] });
      if (i18n.language !== language) await speak(language); // by one of the buttons
      goTo(place);
      await pause(SETTLES_MS);
      const button = [...app.buttons()].find(([label]) => !pressed.has(withoutNumbers(label)));
      if (!button) break;
      const [label, press] = button;
      // Noted before the press, so the loop comes to an end even if the press changes the page or
      // the label.
      pressed.add(withoutNumbers(label));
      press();
      await pause(SETTLES_MS);
      // A press that has changed the language is not looked at; the next round goes back to
      // Italian first.
      if (i18n.language === language) await look(`${name}, after a press`);
    }
  }
  expect(pressed.size).toBeGreaterThan(150); // else something lies over them
  expect(app.errors).toEqual([]);
  expect(Object.fromEntries(found)).toEqual({});
});

type NavigationState = ReturnType<typeof useNavigation.getState>;

/**
 * Takes part of the navigation's state. What a place leaves out, such as the tab, stays as it was.
 */
const goTo = (place: Partial<NavigationState>): void =>
  app.inApp<typeof useNavigation>("useNavigation").setState(place);

/** They keep their names, and what is written on them, in every language. */
function stickers(): string[] {
  // Relative to the working directory, so the tests have to be started from the root of the
  // project.
  const folder = "src/components/stickers";
  const drawings = readdirSync(folder).map((file) => readFileSync(`${folder}/${file}`, "utf8"));
  // Finds both ways in which a drawing holds words: text="Hi" and label: "Hi" each give Hi.
  const texts = drawings.join().matchAll(/(?:text=|label: )"([^"]+)"/g);
  return [...texts].map(([, text = ""]) => text);
}

/**
 * The order matters: alerts are held, the held ones are forgotten, and then the hold is lifted,
 * without which the next round would begin with it still in force.
 */
function closeAlerts(): void {
  app.inApp<typeof holdAlerts>("holdAlerts")();
  app.inApp<typeof forgetHeldAlerts>("forgetHeldAlerts")();
  app.inApp<typeof releaseAlerts>("releaseAlerts")({ isDecoy: true });
}
