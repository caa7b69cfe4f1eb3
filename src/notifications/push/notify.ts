import { isDecoyLast } from "@/db/decoyData";
import { getActiveDbSlot, guardProfile } from "@/db/local";
import { notifications } from "@/platform/notifications";
import type { NewNotification } from "@/platform/notifications/types";
import { readAgain } from "@/platform/time/readAgain";
import { untilState } from "@/platform/time/untilState";
import { useCall } from "@/store/call";
import { usePreferences } from "@/store/preferences";
import { isDuress } from "@/store/shownData";
import type { NotificationData } from "./data";

/** A phone shows less, and takes no notification that is much longer. */
const MAX_TEXT = 1_000;
/** After it the defaults hold, which show nothing of a message but that it is there. */
const PREFERENCES_LIMIT_MS = 5_000;

/** Android shows a notification some time after it has taken it. Until then there is none to dismiss. */
export const SHOWN_LATE_MS = 1_000;

const shortened = (text: string): string =>
  text.length > MAX_TEXT ? `${text.slice(0, MAX_TEXT)}…` : text;

/**
 * Nobody hears of the user's own profile behind the decoy, nor after a restart, until it is opened
 * again. True also where that can't be told.
 */
export const isSilent = async (): Promise<boolean> =>
  isDuress() || readAgain(isDecoyLast).catch(() => true);

/** Android plays the sound of one notification at a time: any other would end a call's ringing. */
const endsRinging = (data: NotificationData = {}): boolean =>
  useCall.getState().status === "incoming-ringing" && data.type !== "call";

/** Fails when the user doesn't allow notifications, or nothing may tell of the profile. */
export async function post({ title, body, data, sound, ...rest }: NewNotification): Promise<void> {
  if (await isSilent()) throw new Error("silent");
  await notifications.show({
    ...rest,
    sound: endsRinging(data) ? null : sound,
    title: shortened(title),
    body: shortened(body),
    data: data && ({ ...data, profile: getActiveDbSlot() } satisfies NotificationData),
  });
}

/** Two profiles can have the same contact: what is done for one leaves the other's alone. */
export const isOfActiveProfile = ({ profile }: NotificationData): boolean =>
  profile === undefined || profile === getActiveDbSlot();

/**
 * Shows what `compose` gives, one or several, unless that is null. Ends in silence when something
 * fails, or when the active profile is left, deleted or hidden by the decoy meanwhile.
 */
export async function notify(
  compose: () => Promise<NewNotification | readonly NewNotification[] | null>,
  noteShown = () => {},
): Promise<void> {
  const checkProfile = guardProfile();
  try {
    await untilState(usePreferences, ({ hydrated }) => hydrated, PREFERENCES_LIMIT_MS);
    const composed = [(await compose()) ?? []].flat();
    for (const notification of composed) {
      checkProfile();
      await post(notification);
    }
    if (composed.length > 0) noteShown();
  } catch {}
}
