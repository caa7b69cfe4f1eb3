/**
 * Patches MainActivity so that the navigation buttons follow each change between light and dark
 * that reaches the window. The override goes in at the end of the class.
 */
const { withMainActivity } = require("expo/config-plugins");

const CLASS_END = /\n}\s*$/;
/**
 * A light appearance means dark buttons. It is on for anything but night, so also where the mode
 * is undefined.
 */
const COLOUR = `

  // React Native colours the buttons at the bottom when the window opens, and no more after that. The
  // appearance is that of the app's palette, which may not be the phone's.
  override fun onConfigurationChanged(newConfig: android.content.res.Configuration) {
    super.onConfigurationChanged(newConfig)
    val night = resources.configuration.uiMode and android.content.res.Configuration.UI_MODE_NIGHT_MASK
    androidx.core.view.WindowInsetsControllerCompat(window, window.decorView)
      .isAppearanceLightNavigationBars = night != android.content.res.Configuration.UI_MODE_NIGHT_YES
  }
}
`;

/** Sees to it that the phone's own buttons can be seen on the app's ground. */
function colourButtons(source) {
  if (source.includes("isAppearanceLightNavigationBars")) return source;
  // Kotlin allows no second override with the same signature, so one that is already there stops
  // the build here with a clear message.
  if (!CLASS_END.test(source) || source.includes("fun onConfigurationChanged")) {
    throw new Error(
      "MainActivity.kt has changed: plugins/navigationButtons.js doesn't fit it any more",
    );
  }
  return source.replace(CLASS_END, COLOUR);
}

module.exports = (config) =>
  withMainActivity(config, (android) => {
    android.modResults.contents = colourButtons(android.modResults.contents);
    return android;
  });
