import { render } from "@testing-library/react";
import type { ReactElement, ReactNode } from "react";
import { Dimensions, View } from "react-native";
import { SafeAreaProvider } from "react-native-safe-area-context";
import { KeyboardRoomProvider } from "@/components/AboveKeyboard";
import { AlertHost } from "@/components/AlertHost";
import { forgetHeldAlerts, holdAlerts, releaseAlerts } from "@/components/themedAlert";
import { createIdentity, type Identity, releaseIdentity } from "@/crypto/identity";
import { vault } from "@/crypto/vault";
import { saveIdentity } from "@/db/local";
import { bootPlatform } from "@/platform/boot";
import { setFault } from "@/platform/faults";
import "@/start/hookOwners";
import { useContacts } from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import { markPublished, saveFreshProfile } from "@/store/identity/profileItems";
import { usePreferences } from "@/store/preferences";
import { ThemeProvider } from "@/theme";
import type { Contact } from "@/types/contact";
import { fromB64, toB64 } from "@/utils/encoding";

/**
 * Draws a screen as the app does: on a phone that has a new, registered identity, a database and
 * the settings of a first start, but no network. What the screen must find there is prepared by a
 * function that returns it: `renderScreen(async () => <Chat contact={await addPerson("Ben")} />)`.
 */
export async function renderScreen(
  screen: ReactElement | ((identity: Identity) => ReactElement | Promise<ReactElement>),
) {
  forgetAlerts();
  const identity = await startProfile();
  const drawn = typeof screen === "function" ? await screen(identity) : screen;
  return Object.assign(render(drawn, { wrapper: Phone }), { identity });
}

/** Somebody whose code the user has scanned. */
export async function addPerson(name: string): Promise<Contact> {
  const person = createIdentity("self");
  releaseIdentity(person);
  const { addFromQR } = useContacts.getState();
  return (await addFromQR(person.orvelId, person.publicKeyB64, name)).contact;
}

/** A key that somebody could make up to pass for the contact: only its first bytes are in the ID. */
export function otherKeyOf({ publicKeyB64 }: Contact): string {
  const key = fromB64(publicKeyB64);
  key[31] = (key[31] ?? 0) ^ 1;
  return toB64(key);
}

/** One that a test has left open would keep those of the next test waiting, or of its second try. */
function forgetAlerts(): void {
  holdAlerts();
  forgetHeldAlerts();
  releaseAlerts({ isDecoy: false });
}

async function startProfile(): Promise<Identity> {
  setFault("tor", "absent");
  await bootPlatform();
  await useIdentity.getState().reset();
  await usePreferences.getState().reset();

  await vault.unlock("self");
  const created = createIdentity("self");
  await saveIdentity(created, "self");
  await saveFreshProfile("self", "Anna");
  await markPublished("self");
  await Promise.all([useIdentity.getState().hydrate(), usePreferences.getState().hydrate()]);
  const { identity, error } = useIdentity.getState();
  if (!identity) throw new Error(`the profile doesn't load: ${error}`);
  return identity;
}

const INSETS = { top: 24, bottom: 16, left: 0, right: 0 };

/** What the app has around its screens. */
export function Phone({ children }: { children?: ReactNode }) {
  const { width, height } = Dimensions.get("window");
  return (
    <SafeAreaProvider initialMetrics={{ frame: { x: 0, y: 0, width, height }, insets: INSETS }}>
      <ThemeProvider>
        <KeyboardRoomProvider>
          <View style={{ height }}>{children}</View>
          <AlertHost />
        </KeyboardRoomProvider>
      </ThemeProvider>
    </SafeAreaProvider>
  );
}
