/*
 * Turns the space key on a focused element with one of these roles into a click.
 */
import type { PressWithSpaceKey } from "./types";

const ROLES = '[role="switch"], [role="tab"], [role="radio"], [role="checkbox"]';

function press(event: KeyboardEvent): void {
  const { key, repeat, target } = event;
  if (key !== " " || !(target instanceof HTMLElement) || !target.matches(ROLES)) return;
  event.preventDefault(); // it would scroll the page
  // A held key repeats the event, which would toggle a switch again and again.
  if (!repeat) target.click();
}

export const pressWithSpaceKey: PressWithSpaceKey = () =>
  document.addEventListener("keydown", press);
