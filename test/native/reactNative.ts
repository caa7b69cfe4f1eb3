/*
 * Makes the object in which React Native and its packages look up their native modules by name.
 * Modules whose answers matter to the app get them written out here, and the others are quiet ones
 * that accept any call. Errors that the app reports go to `onError`, and `getParentNode` lets the
 * DOM module walk the view tree. The result can be changed, so a test may replace a method before
 * the app calls it.
 */
import { measuring, WINDOW } from "./fabric";
import { type Methods, quiet } from "./quiet";

/** The native modules of React Native and of the packages that are made for it. */

interface Exception {
  /**
   * Only what reportException reads below.
   */
  message: string;
  extraData?: { rawStack?: string };
}

/**
 * React Native asks a module for its fixed values through getConstants, so they are wrapped in
 * that method.
 */
const constants = (values: object): Methods => ({ getConstants: () => values });
/**
 * Answers through a callback and not by a return value, as these older methods do.
 */
const tellFalse = (tell: (answer: boolean) => void) => tell(false);

/**
 * Whatever flag is asked for by name, the answer is a function that gives false, so new flags need
 * no entry.
 */
const allFalse = new Proxy<Methods>({}, { get: () => () => false });

/** Those that Android has. The code asks for others too, and does without. */
const QUIET = `
  DialogManagerAndroid InCallManager Networking RNSVGRenderableModule RNSVGSvgViewModule
  SegmentFetcher SoundManager ToastAndroid UIManager Vibration WebSocketModule
`;

/** Those whose methods answer later. */
const ANSWERING = `
  Clipboard HeadlessJsTaskSupport IntentAndroid RNViewShot ShareModule
`;

type TakeStream = (id: string, tracks: readonly object[]) => void;
const AUDIO = { id: "audio", kind: "audio", remote: false, enabled: true, readyState: "live" };
/**
 * Takes the state of the audio track and differs in id and kind.
 */
const VIDEO = { ...AUDIO, id: "video", kind: "video" };

/**
 * Both parameters come from the caller because errors and views are kept outside these modules.
 */
export function createReactNativeModules(
  onError: (error: unknown) => void,
  getParentNode: (view: never) => object | undefined,
) {
  const modules: Record<string, Methods> = {
    AccessibilityInfo: quiet({
      isReduceMotionEnabled: tellFalse,
      isTouchExplorationEnabled: tellFalse,
    }),
    AppState: quiet({
      ...constants({ initialAppState: "active" }),
      getCurrentAppState: (tell: (state: object) => void) => tell({ app_state: "active" }),
    }),
    Appearance: quiet({ getColorScheme: () => "light" }),
    BlobModule: quiet(constants({ BLOB_URI_SCHEME: "content", BLOB_URI_HOST: "blobs" })),
    DeviceInfo: constants({ Dimensions: { window: WINDOW, screen: WINDOW }, isEdgeToEdge: true }),
    ExceptionsManager: {
      // The raw stack says more than the message, which stands in where there is none.
      reportException: ({ message, extraData }: Exception) =>
        onError(extraData?.rawStack ?? message),
    },
    I18nManager: quiet(constants({ isRTL: false, doLeftAndRightSwapInRTL: true })),
    ImageLoader: quiet({ getSize: async () => ({ width: 400, height: 300 }) }, () => true),
    NativeAnimatedModule: quiet({}),
    NativeDOMCxx: quiet({
      ...{ ...measuring, getParentNode },
      ...{ linkRootNode: () => ({}), isConnected: () => true },
    }),
    NativeIdleCallbacksCxx: {
      // The timer that this returns is what cancelIdleCallback gets, so clearTimeout can serve
      // there as it is.
      requestIdleCallback: (run: (deadline: object) => void) =>
        setTimeout(run, 0, { didTimeout: false, timeRemaining: () => 50 }),
      cancelIdleCallback: clearTimeout,
    },
    NativeMicrotasksCxx: { queueMicrotask },
    NativePerformanceCxx: quiet({ now: performance.now.bind(performance) }),
    NativeReactNativeFeatureFlagsCxx: allFalse,
    PermissionsAndroid: {
      // Every permission counts as granted, so no test meets a system dialog for one.
      checkPermission: async () => true,
      shouldShowRequestPermissionRationale: async () => false,
      requestPermission: async () => "granted",
      // Asked for ["a", "b"], it gives { a: "granted", b: "granted" }.
      requestMultiplePermissions: async (names: readonly string[]) =>
        Object.fromEntries(names.map((name) => [name, "granted"])),
    },
    PlatformConstants: constants({
      ...{ isTesting: false, Version: 34, Release: "14", uiMode: "normal" },
      ...{ Brand: "Phone", Manufacturer: "Phone", Model: "Phone", Fingerprint: "", Serial: "" },
      reactNativeVersion: { major: 0, minor: 88, patch: 2, prerelease: null },
    }),
    RNCSafeAreaContext: constants({ initialWindowMetrics: null }),
    RNGestureHandlerModule: quiet({ install: () => true }),
    ReanimatedModule: { installTurboModule: () => true },
    SourceCode: constants({ scriptURL: "assets://index.android.bundle" }),
    StatusBarManager: quiet(constants({ HEIGHT: 24, DEFAULT_BACKGROUND_COLOR: 0 })),
    WebRTCModule: quiet({
      // The stream is handed to the callback before the call returns: one track for a voice call,
      // two when video is asked for.
      getUserMedia: ({ video }: { video?: unknown }, take: TakeStream) =>
        take("stream", video ? [AUDIO, VIDEO] : [AUDIO]),
    }),
    WorkletsModule: { installTurboModule: () => true },
  };
  // Here just the methods whose names end in "Async" give a promise.
  for (const name of QUIET.trim().split(/\s+/)) modules[name] = quiet({});
  // These names don't end in "Async", so the second argument makes every method that isn't known
  // give a promise. Without it, code that chains then() onto the answer would fail on undefined.
  for (const name of ANSWERING.trim().split(/\s+/)) modules[name] = quiet({}, () => true);
  return modules;
}
