import { vi } from "vitest";
import { phoneFolder } from "@/platform/storage/phoneFolder.node";

process.env.PHONE_FOLDER = phoneFolder(); // one phone for every start below

/** The app as it is after a start of its process. What is stored stays from the one before. */
export async function startProcess() {
  const { closeActiveDatabase, shutDb } = await import("@/db/core");
  shutDb(); // a process that has ended opens no database
  await closeActiveDatabase();
  vi.resetModules();
  await import("@/start/hookOwners");
  await (await import("@/platform/boot")).bootPlatform();
  const { useIdentity, markRegisteredBySocketAuth } = await import("@/store/identity");
  const { useProfiles } = await import("@/store/profiles");
  const { useContacts } = await import("@/store/contacts");
  const { usePreferences } = await import("@/store/preferences");
  const { showAlert } = await import("@/runtime/services");
  const { setTorTroubles } = await import("@/platform/tor/troubles");
  const { setFault } = await import("@/platform/faults");
  const { secureStore } = await import("@/platform/secureStore");
  const engine = await import("@/store/identity/engineHooks");
  engine.goOnline.register(() => {}); // the stores alone are started
  const alerts: string[] = [];
  showAlert.register((title, message) => void alerts.push(`${title} ${message}`));
  return {
    db: await import("@/db/local"),
    engine,
    work: await import("@/db/profileWork"),
    alerts,
    useIdentity,
    identity: useIdentity.getState,
    profiles: useProfiles.getState,
    contacts: useContacts.getState,
    markRegisteredBySocketAuth,
    setDuress: (duressActive: boolean) => usePreferences.setState({ duressActive }),
    setTorTroubles,
    setFault,
    secureStore,
  };
}

export type App = Awaited<ReturnType<typeof startProcess>>;

export const published = (app: App) =>
  vi.waitFor(() => {
    if (app.identity().publishStatus !== "published") throw new Error(app.identity().publishStatus);
  });
