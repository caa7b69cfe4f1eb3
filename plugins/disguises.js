const { mkdirSync, writeFileSync } = require("node:fs");
const { join } = require("node:path");
const { AndroidConfig, withAndroidManifest, withDangerousMod } = require("expo/config-plugins");

/** What stands under the icons that pass for another app, by the folder of the phone's language. */
const NAMES = {
  values: { Calculator: "Calculator", Notes: "Notes", Weather: "Weather" },
  "values-it": { Calculator: "Calcolatrice", Notes: "Note", Weather: "Meteo" },
  "values-es": { Calculator: "Calculadora", Notes: "Notas", Weather: "Tiempo" },
};
const resourceOf = (icon) => `disguise_${icon.toLowerCase()}`;

/**
 * Android shows each icon as an entry of its own to the app, and switches off the first one. So
 * whatever opens the app there, such as links, has to open it here too.
 */
function completeEntries(android) {
  const app = AndroidConfig.Manifest.getMainApplicationOrThrow(android.modResults);
  const main = AndroidConfig.Manifest.getMainActivityOrThrow(android.modResults);
  for (const entry of app["activity-alias"] ?? []) {
    const icon = entry.$["android:name"].replace(".MainActivity", "");
    if (icon in NAMES.values) entry.$["android:label"] = `@string/${resourceOf(icon)}`;
    entry["intent-filter"] = main["intent-filter"];
  }
  return android;
}

function writeNames(android) {
  for (const [folder, names] of Object.entries(NAMES)) {
    const path = join(android.modRequest.platformProjectRoot, "app/src/main/res", folder);
    const texts = Object.entries(names).map(
      ([icon, name]) => `  <string name="${resourceOf(icon)}">${name}</string>\n`,
    );
    mkdirSync(path, { recursive: true });
    writeFileSync(join(path, "disguises.xml"), `<resources>\n${texts.join("")}</resources>\n`);
  }
  return android;
}

/** For the icons of "expo-alternate-app-icons", which stands after it in "app.json". */
module.exports = (config) =>
  withDangerousMod(withAndroidManifest(config, completeEntries), ["android", writeNames]);
