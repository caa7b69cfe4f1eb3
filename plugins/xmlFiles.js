const { copyFileSync, mkdirSync, writeFileSync } = require("node:fs");
const { join } = require("node:path");
const { AndroidConfig, withAndroidManifest, withDangerousMod } = require("expo/config-plugins");

/** What the app is told to keep to, by the name of the file beside this one. */
const FILES = {
  dataExtractionRules: "data_extraction_rules",
  networkSecurityConfig: "network_security_config",
};

/** Builds for development load the app from a computer nearby, over plain HTTP. */
const FOR_DEVELOPMENT = `<network-security-config>
  <base-config cleartextTrafficPermitted="true" />
</network-security-config>
`;

function nameInManifest(android) {
  const app = AndroidConfig.Manifest.getMainApplicationOrThrow(android.modResults);
  for (const [file, name] of Object.entries(FILES)) app.$[`android:${file}`] = `@xml/${name}`;
  return android;
}

function copyFiles(android) {
  const folderOf = (build) => {
    const folder = join(android.modRequest.platformProjectRoot, `app/src/${build}/res/xml`);
    mkdirSync(folder, { recursive: true });
    return folder;
  };
  for (const [file, name] of Object.entries(FILES)) {
    copyFileSync(join(__dirname, `${file}.xml`), join(folderOf("main"), `${name}.xml`));
  }
  for (const build of ["debug", "debugOptimized"]) {
    writeFileSync(join(folderOf(build), `${FILES.networkSecurityConfig}.xml`), FOR_DEVELOPMENT);
  }
  return android;
}

/** Gives the Android app the rules that lie beside this file. */
module.exports = (config) =>
  withDangerousMod(withAndroidManifest(config, nameInManifest), ["android", copyFiles]);
