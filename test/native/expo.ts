/*
 * Builds the object through which Expo's packages reach their native modules. Storage, encryption
 * and Tor lead to the app's own platform code, and a few modules give fixed answers. The rest are
 * made when first asked for.
 */
import { randomUUID } from "node:crypto";
import { secureStore } from "@/platform/secureStore";
import { OrvelSodium } from "@/platform/sodium";
import { tor } from "@/platform/tor";
import { NativeDatabase, NativeStatement } from "./database";
import { fileSystem, legacyFileSystem } from "./fileSystem";
import { type Methods, quiet } from "./quiet";
import { EventEmitter, NativeModule, SharedObject, SharedRef } from "./sharedObjects";

/** The native modules of Expo's packages, and the app's own. */

const emitter = (known: Methods = {}): Methods => quiet(Object.assign(new NativeModule(), known));

const modules: Record<string, Methods> = {
  ExpoAlternateAppIcons: emitter({ getAppIconName: () => null }),
  ExpoClipboard: emitter({ getStringAsync: async () => "" }),
  ExpoFontLoader: emitter({ getLoadedFonts: () => [] }),
  ExpoLocalization: emitter({ getLocales: () => [{ languageCode: "en", languageTag: "en" }] }),
  ExpoSecureStore: {
    getValueWithKeyAsync: (name: string) => secureStore.getItem(name),
    // The value comes before the name here, and null deletes the entry.
    setValueWithKeyAsync: async (value: string | null, name: string) =>
      value === null ? secureStore.deleteItem(name) : secureStore.setItem(name, value),
    deleteValueWithKeyAsync: (name: string) => secureStore.deleteItem(name),
  },
  ExpoSQLite: emitter({ defaultDatabaseDirectory: "/SQLite", NativeDatabase, NativeStatement }),
  ExponentFileSystem: legacyFileSystem,
  FileSystem: fileSystem,
  OrvelSodium: { ...OrvelSodium },
  OrvelTor: {
    ...tor.module(),
    // `tor.onEvent` returns what ends the subscription, and that becomes `remove`. It stands after
    // the spread, so it wins over a listener function of the module.
    addListener: (...args: Parameters<typeof tor.onEvent>) => ({ remove: tor.onEvent(...args) }),
  },
};

/**
 * Asking for one of these gives undefined, so a package finds it missing.
 */
const ABSENT: ReadonlySet<string> = new Set(["ExpoGo", "ExpoUpdates", "NativeModulesProxy"]);

/** Any other that a package asks for is there, as in an app that was built with it. */
const installed = new Proxy(modules, {
  get(known, name) {
    if (typeof name !== "string" || ABSENT.has(name)) return undefined;
    // A new module is kept in `modules`, so whoever asks again gets the same object. ExpoHaptics,
    // for one, would become a plain emitter.
    known[name] ??= name.startsWith("Orvel") ? quiet({}, () => true) : emitter();
    return known[name];
  },
});

export const expo = {
  modules: installed,
  ...{ EventEmitter, NativeModule, SharedObject, SharedRef },
  expoModulesCoreVersion: { version: "58.0.0", major: 58, minor: 0, patch: 0 },
  // Every view gets this same description, whatever its name.
  getViewConfig: () => ({ validAttributes: { fullscreenOptions: true }, directEventTypes: {} }),
  uuidv4: () => randomUUID(),
};
