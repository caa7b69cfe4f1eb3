/**
 * Points the main application of the Android manifest at an XML resource and copies the rules into
 * the generated project under that same name. NAME feeds both steps, so the reference and the
 * copied file can't drift apart.
 */
const { copyFileSync, mkdirSync } = require("node:fs");
const { join } = require("node:path");
const { AndroidConfig, withAndroidManifest, withDangerousMod } = require("expo/config-plugins");

const NAME = "data_extraction_rules";

function nameInManifest(android) {
  const app = AndroidConfig.Manifest.getMainApplicationOrThrow(android.modResults);
  app.$["android:dataExtractionRules"] = `@xml/${NAME}`;
  return android;
}

function copyRules(android) {
  const folder = join(android.modRequest.platformProjectRoot, "app/src/main/res/xml");
  mkdirSync(folder, { recursive: true });
  copyFileSync(join(__dirname, "dataExtractionRules.xml"), join(folder, `${NAME}.xml`));
  return android;
}

/** Gives the Android app the rules that lie beside this file. */
module.exports = (config) =>
  withDangerousMod(withAndroidManifest(config, nameInManifest), ["android", copyRules]);
