import i18n, { tAsync } from "@/i18n";
import { launcherIcon } from "@/platform/launcherIcon";

/**
 * While the app looks like another one on the home screen, nothing that the phone shows of it may
 * say what it is, or who has written.
 */

export const DISGUISE_ICON_NAMES: readonly string[] = ["Calculator", "Notes", "Weather"];

type NeutralKind =
  "message" | "call" | "missedCall" | "ongoingCall" | "alert" | "update" | "background" | "callApp";

export function isDisguiseActive(): boolean {
  try {
    return DISGUISE_ICON_NAMES.includes(launcherIcon.current() ?? "");
  } catch {
    return false;
  }
}

export const neutralContent = async (
  kind: NeutralKind,
): Promise<{ title: string; body: string }> => ({
  title: await tAsync(`notif.neutral.${kind}`),
  body: "",
});

/** In the language of the screens. */
export const neutralTitle = (kind: NeutralKind): string => i18n.t(`notif.neutral.${kind}`);
