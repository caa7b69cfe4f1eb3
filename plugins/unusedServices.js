const { AndroidConfig, withAndroidManifest } = require("expo/config-plugins");

/** Of packages whose other parts the app needs. */
const SERVICES = [
  // Reports to Google that a code was scanned. Its sender finds no way out without this one.
  "com.google.android.datatransport.runtime.backends.TransportBackendDiscovery",
  "com.oney.WebRTCModule.MediaProjectionService", // sharing the screen
  "expo.modules.location.services.LocationTaskService", // following the phone while the app is closed
  "expo.modules.location.next.locationForegroundService.LocationForegroundService", // the same
  "expo.modules.notifications.service.ExpoFirebaseMessagingService", // pushes that go through Google
];

function leaveOut(android) {
  const manifest = AndroidConfig.Manifest.ensureToolsAvailable(android.modResults);
  const app = AndroidConfig.Manifest.getMainApplicationOrThrow(manifest);
  const others = (app.service ?? []).filter(({ $ }) => !SERVICES.includes($["android:name"]));
  const removed = SERVICES.map((name) => ({ $: { "android:name": name, "tools:node": "remove" } }));
  app.service = [...others, ...removed];
  return android;
}

/** The build takes the services of all packages into the Android app, unless it names them here. */
module.exports = (config) => withAndroidManifest(config, leaveOut);
