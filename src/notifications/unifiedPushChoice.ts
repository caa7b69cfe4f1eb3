import { Linking } from "react-native";
import { DISTRIBUTION, NTFY_FDROID_URL } from "@/config";
import { changeDecoy, decoyChange } from "@/db/decoyData";
import { type AlertButton, showAlert, type Translate } from "@/runtime/services";
import { rebindUnifiedPush, retractMailboxWakeToken } from "@/socket/mailboxSocket";
import { isDuress } from "@/store/shownData";
import { isText } from "@/utils/json";
import { ss } from "@/utils/secureStore";
import {
  currentDistributor,
  disableUnifiedPush,
  distributorName,
  enableUnifiedPush,
  isUnifiedPushAvailable,
  listDistributors,
} from "./unifiedPush";

/** Holds "1" once the suggestion has been shown. */
const SUGGESTED = "orvel.unifiedPushSuggested";

/** Only a build that comes without the push service of the phone's maker needs it. */
export const shouldSuggestUnifiedPush = (state: {
  distribution: typeof DISTRIBUTION;
  available: boolean;
  chosen: string | null;
  alreadyShown: boolean;
  duress: boolean;
}): boolean =>
  state.distribution === "foss" &&
  state.available &&
  state.chosen === null &&
  !state.alreadyShown &&
  !state.duress;

/** Among the decoy's changes: what is chosen there changes only what it shows. */
const DECOY_CHOICE = "distributor";

export async function shownDistributor(): Promise<string | null> {
  const chosen = isDuress() ? await decoyChange(DECOY_CHOICE) : undefined;
  return chosen === undefined ? currentDistributor() : isText(chosen) ? chosen : null;
}

/** Saves the choice and has the relay told. A failure is shown. */
export async function chooseDistributor(packageName: string, translate: Translate): Promise<void> {
  if (isDuress()) return changeDecoy(DECOY_CHOICE, packageName);
  try {
    await enableUnifiedPush(packageName);
    await rebindUnifiedPush();
  } catch {
    showAlert(translate("privacy.upError"));
  }
}

/** Neither the relay nor the distributor keeps a way to wake the phone. Never fails. */
export async function leaveDistributor(): Promise<void> {
  if (isDuress()) return changeDecoy(DECOY_CHOICE, null);
  await Promise.allSettled([disableUnifiedPush(), retractMailboxWakeToken()]);
}

/** Once on each phone, answered or not. */
export async function maybeSuggestUnifiedPush(
  translate: Translate,
  duress: boolean,
  distribution = DISTRIBUTION,
): Promise<void> {
  const alreadyShown = (await ss.get(SUGGESTED).catch(() => null)) === "1";
  const chosen = await currentDistributor();
  const available = isUnifiedPushAvailable();
  if (!shouldSuggestUnifiedPush({ distribution, available, chosen, alreadyShown, duress })) return;
  await ss.set(SUGGESTED, "1").catch(() => {});

  const installed = await listDistributors();
  const use = (packageName: string, text: string): AlertButton => ({
    text,
    onPress: () => void chooseDistributor(packageName, translate),
  });
  const [first] = installed;
  const name = first && distributorName(first);
  const [body, buttons]: [string, AlertButton[]] = !first
    ? [
        translate("privacy.upSuggestBodyNone"),
        [
          {
            text: translate("privacy.upSuggestGet"),
            onPress: () => void Linking.openURL(NTFY_FDROID_URL).catch(() => {}),
          },
        ],
      ]
    : installed.length === 1
      ? [
          translate("privacy.upSuggestBodyHave", { name }),
          [use(first, translate("privacy.upSuggestUse", { name }))],
        ]
      : [
          translate("privacy.upSuggestBodyMany"),
          installed.map((packageName) => use(packageName, distributorName(packageName))),
        ];
  const later: AlertButton = { text: translate("privacy.upSuggestLater"), style: "cancel" };
  showAlert(translate("privacy.upSuggestTitle"), body, [later, ...buttons]);
}
