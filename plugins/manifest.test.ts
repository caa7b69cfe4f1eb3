/*
 * Checks the Android project that the app's configuration yields against what is expected of its
 * permissions, services, links, backups, icons and colours. Expo's command line works the project
 * out once, while this file loads, and the tests only read it. What packages bring along is looked
 * up in their own manifests and joined to it. PERMISSIONS and SERVICES are compared with sorted
 * names, so a new entry has to stand in its alphabetical place.
 */
import { execFileSync } from "node:child_process";
import { existsSync, readFileSync } from "node:fs";
import { expect, test, vi } from "vitest";
import { UNIVERSAL_LINK_HOST } from "@/config";
import { VAULT_DARK, VAULT_LIGHT } from "@/theme/palettes";

vi.mock("@/theme/fonts", () => ({ FONTS: {} })); // Node can't load them

/** What the Android app asks of the phone, and for what. */
const PERMISSIONS: Record<string, string> = {
  ACCESS_COARSE_LOCATION: "sharing a place, roughly",
  ACCESS_FINE_LOCATION: "sharing a place, exactly",
  ACCESS_NETWORK_STATE: "calls that go on from one network to another",
  BLUETOOTH: "calls through a headset, up to Android 11",
  BLUETOOTH_CONNECT: "the same, since Android 12",
  CAMERA: "scanning codes, taking pictures, video calls",
  DETECT_SCREEN_CAPTURE: "hiding the screen, whose library registers for it as it loads",
  INTERNET: "relays, through Tor",
  MODIFY_AUDIO_SETTINGS: "sounds that leave other apps' music playing",
  POST_NOTIFICATIONS: "new messages while the app isn't on screen",
  READ_EXTERNAL_STORAGE: "choosing files, up to Android 12",
  RECEIVE_BOOT_COMPLETED: "looking for messages after a restart of the phone",
  RECORD_AUDIO: "voice notes, calls",
  USE_BIOMETRIC: "unlocking with a face or a finger",
  USE_FINGERPRINT: "the same, up to Android 8",
  VIBRATE: "presses that can be felt",
  WAKE_LOCK: "a screen that goes dark at the ear",
  WRITE_EXTERNAL_STORAGE: "saving files, up to Android 12",
};

/** What Android may start of the packages, and for what. */
const SERVICES: Record<string, string> = {
  "com.google.android.gms.metadata.ModuleDependencies": "choosing pictures, up to Android 12",
  "expo.modules.taskmanager.TaskJobService": "looking for messages while the app is closed",
};

/**
 * A tag as parsed from XML: "$" holds its attributes, with prefixes such as "android:" as part of
 * the key.
 */
interface Element {
  $: Record<string, string>;
}
/**
 * "_" is the text between the tags, here the colour itself.
 */
interface Resources {
  resources: { color: (Element & { _: string })[] };
}
interface Activity extends Element {
  "intent-filter": { $?: Record<string, string>; data?: Element[] }[];
}
interface Application extends Element {
  activity: [Activity];
  "activity-alias": Activity[];
  service: Element[];
}
interface AndroidProject {
  manifest: { manifest: { application: [Application]; "uses-permission": Element[] } };
  colors: Resources;
  colorsNight: Resources;
  gradleProperties: { key?: string; value?: string }[];
}

const MANIFEST = "src/main/AndroidManifest.xml";

/** As the build makes it from "app.json", without its files. */
function androidProject(): AndroidProject {
  // The path is relative, as are the others here, so the tests have to run from the root of the
  // project. Introspection works out the manifest and resources but writes no files, which is why
  // the XML rules are read from "plugins" below.
  const args = ["node_modules/expo/bin/cli", "config", "--type", "introspect", "--json"];
  const env = { ...process.env, EXPO_OFFLINE: "1" };
  // Node's default limit for output is 1 MiB, and a child that goes beyond it is ended with an
  // error.
  const output = execFileSync(process.execPath, args, { env, encoding: "utf8", maxBuffer: 1e8 });
  return JSON.parse(output)._internal.modResults.android;
}

/** The build adds these to the app's own. It also adds those of Android libraries, which aren't here. */
function namedInPackages(tag: "uses-permission" | "service"): string[] {
  const { packages } = JSON.parse(readFileSync("package-lock.json", "utf8"));
  // The keys are places of installation, such as "node_modules/expo". The entry of the app itself
  // has no such start and drops out.
  return Object.keys(packages)
    .map((path) => `${path}/android`)
    .filter((path) => path.startsWith("node_modules/") && existsSync(`${path}/${MANIFEST}`))
    .flatMap((path) => {
      const build = ["build.gradle", "build.gradle.kts"]
        .map((name) => `${path}/${name}`)
        .find(existsSync);
      // Fits both ways to write it, namespace "a.b" and namespace = "a.b".
      const [, ownName = ""] =
        /namespace\s*=?\s*["'](.+?)["']/.exec(readFileSync(build ?? "", "utf8")) ?? [];
      // The space after the tag keeps out longer ones, such as uses-permission-sdk-23. [^>]* stays
      // within one tag, even if it runs over several lines.
      const names = new RegExp(`<${tag}\\s[^>]*android:name="(.+?)"`, "g");
      // A name with a leading dot is relative: ".TaskJobService" in the namespace
      // "expo.modules.taskmanager" becomes "expo.modules.taskmanager.TaskJobService".
      return [...readFileSync(`${path}/${MANIFEST}`, "utf8").matchAll(names)].map(
        ([, name = ""]) => (name.startsWith(".") ? ownName + name : name),
      );
    });
}

const project = androidProject();
const { application, "uses-permission": listed } = project.manifest.manifest;

/**
 * Such an entry asks for nothing. It tells Android's manifest merger to take out the element of
 * that name, whichever library brings it.
 */
const isRemoved = ({ $ }: Element) => $["tools:node"] === "remove";

test("the app asks for nothing that no feature needs", () => {
  // A removed name is itself among those listed, so it has to be taken from both the app's list
  // and that of the packages.
  const removed = listed.filter(isRemoved).map(nameOf);
  const asked = [...listed.map(nameOf), ...namedInPackages("uses-permission")].filter(
    (name) => !removed.includes(name),
  );
  // Several packages may ask for the same permission, hence the set.
  expect([...new Set(asked)].sort()).toEqual(
    Object.keys(PERMISSIONS).map((name) => `android.permission.${name}`),
  );
  // This list isn't sorted: it follows the order of the manifest.
  expect(removed).toEqual([
    "android.permission.ACTIVITY_RECOGNITION",
    "android.permission.READ_MEDIA_IMAGES",
    "android.permission.SYSTEM_ALERT_WINDOW",
  ]);
});

test("no service is in the app that nothing uses", () => {
  // Only removals are read from the app's own entries. What is compared is what the packages bring
  // and nothing takes out.
  const removed = application[0].service.filter(isRemoved).map(nameOf);
  const left = namedInPackages("service").filter((name) => !removed.includes(name));
  expect(left.sort()).toEqual(Object.keys(SERVICES));
});

test("the reader of codes finds no way to report to Google", () => {
  // One of the names that plugins/unusedServices.js marks for removal.
  const sender = "com.google.android.datatransport.runtime.backends.TransportBackendDiscovery";
  expect(application[0].service.filter(isRemoved).map(nameOf)).toContain(sender);
});

test("links to people and groups open the app, and no phone asks their host about them", () => {
  const filters = application[0].activity[0]["intent-filter"];
  // Pairs each web address with the autoVerify of its filter. With that set to true, Android would
  // ask the host for its list of linked apps, so undefined is what the test wants.
  const opened = filters.flatMap(({ $, data = [] }) =>
    data
      .filter((link) => link.$["android:scheme"] === "https")
      .map((link) => [
        `https://${link.$["android:host"]}${link.$["android:path"]}`,
        $?.["android:autoVerify"],
      ]),
  );
  expect(opened).toEqual([
    [`${UNIVERSAL_LINK_HOST}/a`, undefined],
    [`${UNIVERSAL_LINK_HOST}/g`, undefined],
  ]);
});

test("plain HTTP goes to hidden services only", () => {
  expect(application[0].$["android:networkSecurityConfig"]).toBe("@xml/network_security_config");
  const rules = readFileSync("plugins/networkSecurityConfig.xml", "utf8");
  expect(rules).toContain('<base-config cleartextTrafficPermitted="false" />');
  expect(rules.match(/"true">\s*<domain.+>/g)).toEqual([
    expect.stringMatching(/<domain includeSubdomains="true">onion<\/domain>/),
  ]);
  // The pattern above sees only a domain that comes right after "true">. Counting the tags catches
  // a second one further down; the space keeps domain-config out of the count.
  expect(rules.match(/<domain /g)).toHaveLength(1);
});

test("nothing is copied off the phone, neither to a backup nor to a new phone", () => {
  expect(application[0].$).toMatchObject({
    "android:allowBackup": "false",
    "android:dataExtractionRules": "@xml/data_extraction_rules",
  });
  const rules = readFileSync("plugins/dataExtractionRules.xml", "utf8");
  const places = ["root", "file", "database", "sharedpref"];
  // Nine domains: the four places, "external", and the four again with "device_" in front. The
  // order has to be that of the XML file.
  const everything = [...places, "external", ...places.map((place) => `device_${place}`)];
  for (const way of ["cloud-backup", "device-transfer"]) {
    // The s flag lets the dot run across line breaks, as a section has several lines.
    const [, section = ""] = new RegExp(`<${way}>(.+?)</${way}>`, "s").exec(rules) ?? [];
    const excluded = [...section.matchAll(/<exclude domain="(\w+)" path="\." \/>/g)];
    expect(excluded.map(([, domain]) => domain)).toEqual(everything);
    expect(section).not.toContain("<include");
  }
});

test("each icon of the app opens whatever the first one does, and a disguise has its own name", () => {
  const { activity, "activity-alias": icons } = application[0];
  expect(icons).toHaveLength(11);
  for (const icon of icons) expect(icon["intent-filter"]).toEqual(activity[0]["intent-filter"]);
  // Equal filters could both lack the app's own links, so one is checked for its scheme.
  expect(JSON.stringify(icons[0])).toContain('"android:scheme":"corvane"');
  // Icons without a label drop out, so exactly these three may have one, in this order.
  expect(icons.flatMap(({ $ }) => $["android:label"] ?? [])).toEqual([
    "@string/disguise_calculator",
    "@string/disguise_notes",
    "@string/disguise_weather",
  ]);
});

test("every phone lays the app out from left to right, whatever its language", () => {
  expect(application[0].$["android:supportsRtl"]).toBe("false");
});

test("the build keeps classes that only their names lead to", () => {
  // The values of Gradle properties are text, so this is "false" and not a boolean.
  const setting = { type: "property", key: "android.enableMinifyInReleaseBuilds", value: "false" };
  expect(project.gradleProperties).toContainEqual(setting);
});

test("the app starts on the background of its palettes", () => {
  // Gives undefined for a colour that isn't there, and the comparison then fails.
  const colour = ({ resources }: Resources, name: string) =>
    resources.color.find((color) => nameOf(color) === name)?._;
  expect(colour(project.colors, "splashscreen_background")).toBe(VAULT_LIGHT.bg);
  expect(colour(project.colorsNight, "splashscreen_background")).toBe(VAULT_DARK.bg);
  expect(colour(project.colors, "activityBackground")).toBe(VAULT_DARK.bg); // until it is drawn
});

/**
 * Tags of the manifest carry "android:name", those of resources a plain "name".
 */
function nameOf({ $ }: Element): string {
  return $["android:name"] ?? $.name ?? "";
}
