/*
 * Plays the phone's notifications for tests. What is shown and the badge go through `change` into
 * one JSON file, which `readTray` reads from any process that knows the folder. Permission, the
 * listener and presses that wait for it live in this process's memory and end with it.
 */
import { existsSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { isRecord } from "@/utils/json";
import { phoneFolder } from "../storage/phoneFolder.node";
import type {
  NewNotification,
  NotificationPress,
  Notifications,
  PressListener,
  ShownNotification,
} from "./types";

/**
 * What a phone shows stays there when the app ends, so it lies in a file: tests read it, and press
 * what they find, whether the app runs or not.
 */

export type TrayItem = NewNotification & ShownNotification;

export interface Tray {
  items: TrayItem[];
  badge: number;
}

const trayFile = (folder: string) => join(folder, "notifications.json");

/**
 * A missing file is an empty tray, which is also how `change` leaves an empty one.
 */
export function readTray(folder: string): Tray {
  const file = trayFile(folder);
  return existsSync(file) ? JSON.parse(readFileSync(file, "utf8")) : { items: [], badge: 0 };
}

/**
 * Reads, changes and writes without a pause, so no other change in this process can come between.
 * `next` returns just the parts that it changes: dismissing everything keeps the badge.
 */
function change(next: (tray: Tray) => Partial<Tray>): void {
  const file = trayFile(phoneFolder());
  const before = readTray(phoneFolder());
  const tray = { ...before, ...next(before) };
  if (tray.items.length > 0 || tray.badge > 0) {
    writeFileSync(`${file}.new`, JSON.stringify(tray));
    renameSync(`${file}.new`, file); // a test may be reading
  } else rmSync(file, { force: true });
}

let count = 0;
let isAllowed = true;
let listener: PressListener | null = null;
/**
 * Presses made before there was a listener, oldest first.
 */
const waiting: NotificationPress[] = [];

export function allowNotifications(allowed: boolean): void {
  isAllowed = allowed;
}

/** As the user does. */
export function pressNotification(press: NotificationPress): void {
  if (listener) void listener(press);
  else waiting.push(press);
}

export const notifications: Notifications = {
  permission: async () => (isAllowed ? "granted" : "denied"),
  askPermission: async () => isAllowed,
  setUp() {},
  filterOnScreen() {},

  async show(notification) {
    if (!isAllowed) throw new Error("notifications are not allowed");
    // The counter keeps two apart that are shown in the same millisecond, and the process id those
    // of two runs.
    const id = notification.id ?? `${process.pid} ${Date.now()} ${count++}`;
    const item = { ...notification, id, data: notification.data };
    // One with the same id is taken out first, so the new one replaces it and moves to the end.
    change(({ items }) => ({ items: [...items.filter((other) => other.id !== id), item] }));
  },

  shown: async () => readTray(phoneFolder()).items,
  dismiss: async (id) => change(({ items }) => ({ items: items.filter((item) => item.id !== id) })),
  dismissAll: async () => change(() => ({ items: [] })),

  onPress(next) {
    listener = next;
    // `splice(0)` empties the queue as it hands it over, so a later listener doesn't get these
    // presses again.
    for (const press of waiting.splice(0)) void next(press);
  },
  async takePressOf(taskData) {
    if (isRecord(taskData) && "press" in taskData) {
      // Awaited, so that the caller can tell when the listener is done.
      await listener?.(taskData.press as NotificationPress);
    }
  },

  setBadge: async (badge) => change(() => ({ badge })),
};
