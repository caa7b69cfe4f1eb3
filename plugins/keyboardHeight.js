/**
 * Patches MainActivity so that JavaScript hears "keyboardDidShow" again when an open keyboard
 * changes its height. A layout listener added in onCreate calls a method that goes in at the end
 * of the class. That method remembers the last height and stays silent while it is the same.
 */
const { withMainActivity } = require("expo/config-plugins");

const CREATED = "    super.onCreate(null)\n";
const LISTEN =
  "    window.decorView.viewTreeObserver.addOnGlobalLayoutListener { tellKeyboardHeight() }\n";

/**
 * Without the m flag, $ is the end of the whole text, so this finds the last brace of the file.
 */
const CLASS_END = /\n}\s*$/;
/**
 * The height leaves out the system bars and is sent in density-independent units: a keyboard of
 * 900 pixels over bars of 100, at density 2.5, gives (900 - 100) / 2.5 = 320. Closing sets the
 * height back to 0 without an event.
 */
const TELL = `

  private var keyboardHeight = 0

  // React Native tells of a keyboard that opens or closes. Since Android 11 it keeps quiet about one
  // that grows or shrinks, as for suggestions, and a field above it would be covered.
  private fun tellKeyboardHeight() {
    if (Build.VERSION.SDK_INT < Build.VERSION_CODES.R) return
    val insets = window.decorView.rootWindowInsets ?: return
    val keyboard = android.view.WindowInsets.Type.ime()
    val bars = android.view.WindowInsets.Type.systemBars()
    val isOpen = insets.isVisible(keyboard)
    val height = if (isOpen) insets.getInsets(keyboard).bottom - insets.getInsets(bars).bottom else 0
    if (height == keyboardHeight) return
    keyboardHeight = height
    if (!isOpen) return
    val visible = android.graphics.Rect()
    window.decorView.getWindowVisibleDisplayFrame(visible)
    val density = resources.displayMetrics.density.toDouble()
    val end = com.facebook.react.bridge.Arguments.createMap()
    end.putDouble("screenX", visible.left / density)
    end.putDouble("screenY", visible.bottom / density)
    end.putDouble("width", visible.width() / density)
    end.putDouble("height", height / density)
    val event = com.facebook.react.bridge.Arguments.createMap()
    event.putMap("endCoordinates", end)
    event.putString("easing", "keyboard")
    event.putDouble("duration", 0.0)
    reactHost?.currentReactContext?.emitDeviceEvent("keyboardDidShow", event)
  }
}
`;

/** Sees to it that the app knows how high the keyboard is all the while. */
function followKeyboard(source) {
  if (source.includes(LISTEN)) return source;
  if (!source.includes(CREATED) || !CLASS_END.test(source)) {
    throw new Error(
      "MainActivity.kt has changed: plugins/keyboardHeight.js doesn't fit it any more",
    );
  }
  // TELL brings its own closing brace in place of the one it replaces, so the next plugin can find
  // the end of the class again.
  return source.replace(CREATED, CREATED + LISTEN).replace(CLASS_END, TELL);
}

module.exports = (config) =>
  withMainActivity(config, (android) => {
    android.modResults.contents = followKeyboard(android.modResults.contents);
    return android;
  });
