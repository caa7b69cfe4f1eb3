/*
 * Shows notifications through a service worker and fetches their presses from it. Showing and
 * listing both pass through `inOrder`, a queue held in `appeared`, so that they never overlap. A
 * message from the worker is just a signal: `fetchPresses` then asks for the presses over a
 * channel of its own and gives them to the listener in `takePress`. `setUp` has to come before
 * `show`, or the buttons are missing.
 */
import { guarded } from "../faults";
import type {
  NotificationCategories,
  NotificationPress,
  Notifications,
  PressListener,
} from "./types";

/** Only a service worker's notifications have buttons, and outlive their page: "public/notifications.js". */
const WORKER = "/notifications.js";
/** Asked for what it shows while something new appears, Chromium forgets the new one. */
const SETTLE_MS = 100;

type WorkerNotificationOptions = NotificationOptions & {
  actions: { action: string; title: string; type: "button" | "text"; placeholder?: string }[];
};

let categories: NotificationCategories = {};
let takePress: PressListener | null = null;
let appeared: Promise<unknown> = Promise.resolve();

/** One after another, and what is begun later waits until the last one has appeared. */
function inOrder<T>(work: () => Promise<T>, settleMs = 0): Promise<T> {
  // The caller gets `run` with its failure, while the queue goes on with a copy that swallows it;
  // otherwise one failed call would fail all later ones. With 100 ms to settle, a notification
  // shown at 40 ms lets the next work begin at 140 ms.
  const run = appeared.then(work);
  appeared = run
    .catch(() => {})
    .then(() => settleMs && new Promise((resolve) => setTimeout(resolve, settleMs)));
  return run;
}

async function startWorker(): Promise<ServiceWorkerRegistration> {
  await navigator.serviceWorker.register(WORKER);
  // Registering the same script again gives the same registration. `ready` waits until a worker is
  // active, which `showNotification` needs.
  return navigator.serviceWorker.ready;
}

async function shownBy(filter?: GetNotificationOptions): Promise<Notification[]> {
  const worker = await navigator.serviceWorker?.getRegistration();
  // Without service workers, or before one is registered, nothing can be on show, and none is
  // started just to find that out.
  return worker ? inOrder(() => worker.getNotifications(filter)) : [];
}

async function fetchPresses(): Promise<void> {
  const worker = (await navigator.serviceWorker.getRegistration())?.active;
  if (!worker) return;
  // A new channel for each question; its port is closed after the one answer.
  const { port1, port2 } = new MessageChannel();
  port1.onmessage = ({ data }: MessageEvent<NotificationPress[]>) => {
    port1.close();
    for (const press of data) takePress?.(press).catch(() => {});
  };
  worker.postMessage("presses", [port2]);
}

export const notifications: Notifications = {
  async permission() {
    if (!navigator.serviceWorker || !("Notification" in globalThis)) return "denied";
    // The browser's other two values, "granted" and "denied", are already the ones wanted here.
    return Notification.permission === "default" ? "askable" : Notification.permission;
  },
  askPermission: async () => (await Notification.requestPermission()) === "granted",

  setUp(_channels, given) {
    categories = given;
  },
  /** Nothing comes from outside. */
  filterOnScreen() {},

  show: ({ id = crypto.randomUUID(), title, body, data, category, sound }) =>
    guarded("notifications", "show", async () => {
      const worker = await startWorker();
      const buttons = categories[category ?? ""] ?? [];
      // The tag makes a new notification replace one of the same id. The buttons travel beside the
      // app's own data, which is why `shown` unwraps `data.data`.
      const options: WorkerNotificationOptions = {
        tag: id,
        body,
        data: { data, buttons },
        silent: sound === null,
        actions: buttons.map((button) => ({
          action: button.id,
          title: button.title,
          type: button.input ? "text" : "button",
          placeholder: button.input?.placeholder,
        })),
      };
      await inOrder(() => worker.showNotification(title, options), SETTLE_MS);
    }),

  shown: async () => (await shownBy()).map(({ tag, data }) => ({ id: tag, data: data.data })),
  async dismiss(id) {
    for (const notification of await shownBy({ tag: id })) notification.close();
  },
  async dismissAll() {
    for (const notification of await shownBy()) notification.close();
  },

  onPress(listener) {
    // Set before the first fetch, whose presses would otherwise find no listener and be lost.
    takePress = listener;
    if (!navigator.serviceWorker) return;
    navigator.serviceWorker.addEventListener("message", () => void fetchPresses());
    // Asks at once as well, for presses that the worker has kept from before this page listened.
    void fetchPresses();
  },
  takePressOf: async () => {},

  /** A page has no icon of its own. */
  async setBadge(count) {
    // Takes off the old count first: "(3) Chats" becomes "(5) Chats", and with 0 just "Chats". The
    // launcher icon's `show` looks for the same prefix, so both patterns have to agree.
    const name = document.title.replace(/^\(\d+\) /, "");
    document.title = count > 0 ? `(${count}) ${name}` : name;
  },
};
