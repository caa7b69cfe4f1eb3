/*
 * Builds a JavaScript context with faked native globals, runs the built Android bundle in it and
 * opens a first window. What the app draws goes to the fabric, what it asks of the system goes to
 * the faked modules, and events travel back through modules that the bundle registers as callable.
 * The globals have to be in place before the bundle runs, since it looks for them while it loads.
 * Tests get the fabric's fingers and fields, the errors, and `inApp` for the app's own modules.
 */
import { readFileSync } from "node:fs";
import { createContext, runInContext } from "node:vm";
import { offerModules } from "../e2e/inside";
import { createEngineGlobals, forgetGroupNames } from "./engine";
import { expo } from "./expo";
import { createFabric } from "./fabric";
import { createReactNativeModules } from "./reactNative";
import { reanimatedProxy, workletsProxy } from "./worklets";

const BUILD = process.env.ANDROID_BUILD ?? "dist/android";

/** Above the system's own bar. */
const KEYBOARD_HEIGHT = 250;

type CallableModule = Record<string, (...args: unknown[]) => void>;

/**
 * Runs the built Android app: React Native's own JavaScript, and what `src/platform` has for a phone.
 * All that lies below is faked. `errors` are those that a phone would report.
 */
export function startAndroidApp() {
  // The caller gets this very array, so a test may empty it with splice and still find later
  // errors in it.
  const errors: string[] = [];
  const noteError = (error: unknown) => void errors.push((error as Error).stack ?? String(error));
  const fabric = createFabric(noteError);
  // Nodes of the view tree live in the fabric, so the modules borrow its way of finding a parent.
  const modules = createReactNativeModules(noteError, fabric.parentOf);
  const callable = new Map<string, () => CallableModule>();

  const context = createContext({
    ...createEngineGlobals(noteError),
    expo,
    nativeFabricUIManager: fabric.native,
    nativeModuleProxy: modules,
    RN$Bridgeless: true,
    // Keeps the maker and not the module: the bundle registers while it loads, and `call` makes
    // use of it later.
    RN$registerCallableModule: (name: string, make: () => CallableModule) =>
      callable.set(name, make),
    // Of views that were made for React Native's former renderer.
    RN$LegacyInterop_UIManager_getConstants: () => ({}),
    RN$LegacyInterop_UIManager_getConstantsForViewManager: () => ({}),
    RN$LegacyInterop_UIManager_getDefaultEventTypes: () => ({}),
    __workletsModuleProxy: workletsProxy,
    __reanimatedModuleProxy: reanimatedProxy,
  });
  // A function in a template string becomes its source, so this one runs inside the context and
  // can't use variables of the file it was written in.
  runInContext(`globalThis.global = globalThis; (${offerModules})()`, context);
  runInContext(`(${forgetGroupNames})()`, context);
  // The export's metadata tells the name of the bundle, so the app has to be built before the
  // tests run.
  const { fileMetadata } = JSON.parse(readFileSync(`${BUILD}/metadata.json`, "utf8"));
  const { bundle: filename } = fileMetadata.android;
  // With the filename given, stacks in `errors` point into the bundle.
  runInContext(readFileSync(`${BUILD}/${filename}`, "utf8"), context, { filename });

  // A module or method that the bundle hasn't registered is passed over silently, so a misspelt
  // name shows as an event without effect.
  const call = (module: string, method: string, ...args: unknown[]): void =>
    callable
      .get(module)?.()
      [method]?.(...args);
  const openWindow = (rootTag: number): void =>
    call("AppRegistry", "runApplication", "main", { rootTag, initialProps: {}, fabric: true });
  const emit = (event: string, data: unknown): void =>
    call("RCTDeviceEventEmitter", "emit", event, data);
  // Connected before the first window opens, so that a field which takes the focus while it is
  // drawn is heard too.
  fabric.fields.onKeyboard((isOpen) => {
    const endCoordinates = {
      screenX: 0,
      screenY: 0,
      width: 0,
      height: isOpen ? KEYBOARD_HEIGHT : 0,
    };
    emit(isOpen ? "keyboardDidShow" : "keyboardDidHide", { endCoordinates });
  });
  // Tests find this window open when they get the app, and close it with closeWindow(1).
  openWindow(1);
  return {
    errors,
    modules,
    commands: fabric.commands,
    texts: fabric.texts,
    words: fabric.words,
    views: fabric.views,
    buttons: fabric.buttons,
    press: fabric.press,
    ...fabric.fingers,
    type: fabric.fields.type,
    correct: fabric.fields.correct,
    moveCursor: fabric.fields.moveCursor,
    pressReturn: fabric.fields.pressReturn,
    keyboard: fabric.fields.keyboard,
    whileBusy: fabric.whileBusy,
    whileDrawing: fabric.whileDrawing,
    touchIn: fabric.touchIn,
    openWindow,
    closeWindow: (rootTag: number): void => context.RN$stopSurface(rootTag),
    /** As a service does, which has to hear when it has ended. */
    startHeadlessTask: (id: number, name: string): void =>
      call("AppRegistry", "startHeadlessTask", id, name, {}),
    emit,
    inApp: context.inApp as typeof inApp,
  };
}

export type AndroidApp = ReturnType<typeof startAndroidApp>;
