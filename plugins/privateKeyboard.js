/**
 * Patches MainApplication so that text fields come from a subclass of React Native's own manager.
 * A package at the head of the list offers that subclass under the standard name, so the
 * JavaScript side needs no change. The subclass adds the flag against learning and restarts the
 * keyboard's input when the app changes the text.
 */
const { withMainApplication } = require("expo/config-plugins");

const PACKAGES = "PackageList(this).packages.apply {\n";
/**
 * The place matters, as two packages now offer a manager of the same name.
 */
const ADD = "          add(0, PrivateKeyboardPackage()) // before React Native's own fields\n";

/**
 * For any other name the package gives null and leaves the view to the others. The flag is added
 * with "or", which keeps the options already set. The text is compared before and after a change:
 * clearing "hello" restarts the input, while a command that leaves the text alone doesn't disturb
 * the keyboard.
 */
const FIELDS = `
/**
 * Each keyboard is asked not to learn from what is typed, in whichever window the field stands. It is also
 * told when the app changes the text: some would write once more what they have begun.
 */
private class PrivateKeyboardPackage : ReactPackage, com.facebook.react.ViewManagerOnDemandReactPackage {
  private val name = com.facebook.react.views.textinput.ReactTextInputManager.REACT_CLASS

  override fun createViewManagers(reactContext: com.facebook.react.bridge.ReactApplicationContext) =
    emptyList<com.facebook.react.uimanager.ViewManager<*, *>>()

  override fun getViewManagerNames(reactContext: com.facebook.react.bridge.ReactApplicationContext) = listOf(name)

  override fun createViewManager(
    reactContext: com.facebook.react.bridge.ReactApplicationContext,
    viewManagerName: String,
  ) = if (viewManagerName == name) PrivateTextInputManager() else null
}

private class PrivateTextInputManager : com.facebook.react.views.textinput.ReactTextInputManager() {
  // React Native sets the options anew with some properties.
  override fun onAfterUpdateTransaction(view: com.facebook.react.views.textinput.ReactEditText) {
    view.imeOptions =
      view.imeOptions or android.view.inputmethod.EditorInfo.IME_FLAG_NO_PERSONALIZED_LEARNING
    super.onAfterUpdateTransaction(view)
  }

  override fun updateExtraData(view: com.facebook.react.views.textinput.ReactEditText, extraData: Any) =
    tellingKeyboard(view) { super.updateExtraData(view, extraData) }

  override fun receiveCommand(
    reactEditText: com.facebook.react.views.textinput.ReactEditText,
    commandId: String,
    args: com.facebook.react.bridge.ReadableArray?,
  ) = tellingKeyboard(reactEditText) { super.receiveCommand(reactEditText, commandId, args) }

  private fun tellingKeyboard(
    view: com.facebook.react.views.textinput.ReactEditText,
    change: () -> Unit,
  ) {
    val before = view.text.toString()
    change()
    if (view.text.toString() == before) return
    view.context
      .getSystemService(android.view.inputmethod.InputMethodManager::class.java)
      .restartInput(view)
  }
}
`;

function keepKeyboardsFromLearning(source) {
  // The line and the classes go in together, so finding the line is enough to know that both are
  // there.
  if (source.includes(ADD)) return source;
  if (!source.includes(PACKAGES)) {
    throw new Error(
      "MainApplication.kt has changed: plugins/privateKeyboard.js doesn't fit it any more",
    );
  }
  // The classes can stand at the end of the file, since Kotlin lets code use what is declared
  // further down.
  return source.replace(PACKAGES, PACKAGES + ADD) + FIELDS;
}

module.exports = (config) =>
  withMainApplication(config, (android) => {
    android.modResults.contents = keepKeyboardsFromLearning(android.modResults.contents);
    return android;
  });
