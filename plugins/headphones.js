/**
 * Patches the Kotlin source of MainActivity so that Android's broadcast of audio becoming noisy
 * reaches JavaScript as the event "headphonesOff". The receiver is registered right after
 * super.onCreate and ends with the activity.
 */
const { withMainActivity } = require("expo/config-plugins");

const CREATED = "    super.onCreate(null)\n";
const TELL = `    // Headphones have come off: what plays would go on aloud.
    val headphones = object : android.content.BroadcastReceiver() {
      override fun onReceive(context: android.content.Context, intent: android.content.Intent) {
        reactHost?.currentReactContext?.emitDeviceEvent("headphonesOff", null)
      }
    }
    registerReceiver(
      headphones,
      android.content.IntentFilter(android.media.AudioManager.ACTION_AUDIO_BECOMING_NOISY),
    )
    lifecycle.addObserver(object : androidx.lifecycle.DefaultLifecycleObserver {
      override fun onDestroy(owner: androidx.lifecycle.LifecycleOwner) = unregisterReceiver(headphones)
    })
`;

/** Lets the window tell the app of headphones that come off. */
function tellOfHeadphones(source) {
  if (source.includes(TELL)) return source;
  // Without a match, replace would return the source unchanged and no error would tell of it.
  if (!source.includes(CREATED)) {
    throw new Error("MainActivity.kt has changed: plugins/headphones.js doesn't fit it any more");
  }
  // In a replacement string "$&" and the like have a meaning of their own. TELL holds no dollar
  // sign, so it goes in as it stands.
  return source.replace(CREATED, CREATED + TELL);
}

module.exports = (config) =>
  withMainActivity(config, (android) => {
    android.modResults.contents = tellOfHeadphones(android.modResults.contents);
    return android;
  });
