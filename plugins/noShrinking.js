const { withGradleProperties } = require("expo/config-plugins");

const KEY = "android.enableMinifyInReleaseBuilds";

/** The phone's own modules are found by name, and a build that shrinks renames and drops classes. */
module.exports = (config) =>
  withGradleProperties(config, (android) => {
    const others = android.modResults.filter((line) => line.key !== KEY);
    android.modResults = [...others, { type: "property", key: KEY, value: "false" }];
    return android;
  });
