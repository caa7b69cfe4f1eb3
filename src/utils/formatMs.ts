/*
 * Shows whole minutes and seconds: 65,999 ms gives "01:05"; minutes never become hours.
 */
import { twoDigits } from "./twoDigits";

/** "01:05" */
export function formatMs(ms: number): string {
  const seconds = Math.floor(ms / 1000);
  return [Math.floor(seconds / 60), seconds % 60].map(twoDigits).join(":");
}
