import { setTimeout as pause } from "node:timers/promises";
import { afterAll } from "vitest";
import { bootPlatform } from "@/platform/boot";
import { startNetwork } from "../../relay/network";
import { until } from "../phones/until";
import { type AndroidApp, startAndroidApp } from "./phone";

/** Little work for a registration, so that the app is online at once. */
const WORK_BITS = 4;

/** On a new phone that reaches the relays. They end with the file. */
export async function startOnline(): Promise<AndroidApp> {
  const network = await startNetwork({ relay: { workBits: WORK_BITS } });
  afterAll(network.stop);
  process.env.GATEWAY = network.addresses[0];
  await bootPlatform(); // what stands in for the phone's native modules
  return startAndroidApp();
}

/** Waits for it. An error ends the waiting. */
export async function shows({ texts, errors }: AndroidApp, text: string): Promise<void> {
  await until(() => errors.length > 0 || texts().some((shown) => shown.includes(text)));
  if (errors.length > 0) throw new Error(`the app failed before it showed "${text}": ${errors[0]}`);
}

/** For a moment after something has closed, a finger presses nothing below it. */
export const settled = (): Promise<void> => pause(500);

/** From the first page of a new phone to the list of chats. */
export async function takeIdentity(app: AndroidApp): Promise<void> {
  for (const step of ["Generate my identity", "Continue", "Skip for now"]) {
    await shows(app, step);
    app.press(step);
  }
  await shows(app, "Your first conversation");
}
