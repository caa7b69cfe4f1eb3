import { guardProfile } from "@/db/local";
import { withTimeLimit } from "@/platform/time/timeLimit";
import { getVoipTokenForUnregister } from "@/runtime/services";
import { ss } from "@/utils/secureStore";
import { retractMailboxWakeToken } from "../mailboxSocket";
import { isConnected, requestRelay } from "../relaySocket";

/** The end of push messages for a profile that is left. */

const WITHDRAWAL_LIMIT_MS = 3000;

async function withdraw(
  tokenItem: string,
  event: string,
  platform: "android" | "ios",
): Promise<void> {
  const checkProfile = guardProfile();
  const token = await ss.get(tokenItem);
  checkProfile(); // the relay socket may be another profile's by now
  if (!token) return;
  await requestRelay(event, { token, platform });
  await ss.delete(`${tokenItem}.confirmed`);
}

async function withdrawVoip(): Promise<void> {
  const checkProfile = guardProfile();
  const token = await getVoipTokenForUnregister();
  checkProfile();
  if (token) await requestRelay("voip:unregister", { token, platform: "ios" });
}

/** Before the app leaves the profile. Never fails, and takes no longer than its limit. */
export async function unregisterPushForActiveIdentity(): Promise<void> {
  if (!isConnected()) return;
  const all = () =>
    Promise.allSettled([
      withdraw("orvel.pushToken", "push:unregister", "android"),
      withdraw("orvel.apnsToken", "apns:unregister", "ios"),
      withdrawVoip(),
      retractMailboxWakeToken(),
    ]);
  await withTimeLimit(WITHDRAWAL_LIMIT_MS, "", all).catch(() => {});
}
