/**
 * Patches MainActivity at two points of a link's way: onCreate drops one that was followed before,
 * and onNewIntent keeps one that comes before React Native runs.
 */
const { withMainActivity } = require("expo/config-plugins");

const CREATED = "    super.onCreate(null)\n";
const FORGET_FOLLOWED = `    // A window that is made anew gets the link of the last one again, which has been followed.
    val isFromRecents = (intent.flags and android.content.Intent.FLAG_ACTIVITY_LAUNCHED_FROM_HISTORY) != 0
    if (savedInstanceState != null || isFromRecents) intent.data = null
`;

const CLASS_END = /\n}\s*$/;
/**
 * Android leaves the window's intent as it was when a new one arrives, so without setIntent the
 * early link would be lost.
 */
const KEEP_EARLY = `

  // React Native tells of links that come while it runs. Where Android opens a window again whose
  // process has ended, the link comes before that, and is read later as the one of the window.
  override fun onNewIntent(intent: android.content.Intent) {
    if (reactHost?.currentReactContext == null) setIntent(intent)
    super.onNewIntent(intent)
  }
}
`;

/** Sees to it that each link that opens the app arrives there, and only once. */
function handLinksOnce(source) {
  if (source.includes(FORGET_FOLLOWED)) return source;
  if (!source.includes(CREATED) || !CLASS_END.test(source)) {
    throw new Error("MainActivity.kt has changed: plugins/windowLinks.js doesn't fit it any more");
  }
  // CREATED stays in the text, as other plugins look for the same line.
  return source.replace(CREATED, FORGET_FOLLOWED + CREATED).replace(CLASS_END, KEEP_EARLY);
}

module.exports = (config) =>
  withMainActivity(config, (android) => {
    android.modResults.contents = handLinksOnce(android.modResults.contents);
    return android;
  });
