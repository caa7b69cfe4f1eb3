import { writeFileSync } from "node:fs";
import { playwright } from "@vitest/browser-playwright";
import { defineConfig, type TestProjectInlineConfiguration } from "vitest/config";
import type { Reporter, TestCase } from "vitest/node";
import { chromiumOptions } from "./scripts/setup.mjs";
import { alias, define, extensions } from "./scripts/vite.mjs";
import { PATIENCE_MS } from "./test/patience.mjs";

/**
 * Prints the line that CI reads, and leaves the counts for the script that adds them up, with the
 * tests that failed or needed a second try, and their errors.
 */
const closingLine: Reporter = {
  onTestRunEnd(modules) {
    const tests = modules.flatMap((m) => [...m.children.allTests()]);
    const count = (state: string) => tests.filter((t) => t.result().state === state).length;
    const counts = { passed: count("passed"), failed: count("failed") };
    const describe = (test: TestCase) => [
      `${test.module.relativeModuleId} > ${test.fullName}`,
      ...(test.result().errors ?? []).flatMap(({ stack = "", cause }) =>
        cause?.message ? [stack, `The last time: ${cause.message}`] : stack,
      ),
    ];
    const unsteady = tests.filter((test) => test.diagnostic()?.flaky).flatMap(describe);
    const failures = tests.filter((test) => test.result().state === "failed").flatMap(describe);
    const outcome = JSON.stringify({ ...counts, unsteady, failures });
    if (process.env.TEST_OUTCOME) writeFileSync(process.env.TEST_OUTCOME, outcome);
    console.log(`\n${counts.passed} passed, ${counts.failed} failed`);
  },
};

const inNode = (test: TestProjectInlineConfiguration["test"]): TestProjectInlineConfiguration => ({
  extends: true,
  resolve: { extensions: extensions.forNode },
  test: { environment: "node", ...test },
});

const logic = inNode({
  name: "core",
  include: ["src/**/*.test.ts", "relay/**/*.test.ts", "plugins/**/*.test.ts"],
  setupFiles: ["test/setup.core.ts"],
  globalSetup: ["test/setup.folders.ts", "test/setup.heavy.ts"],
});

/** Several phones against local relays. */
const phones = inNode({
  name: "phones",
  include: ["test/phones/**/*.test.ts"],
  setupFiles: ["test/phones/setup.ts"],
  globalSetup: ["test/setup.folders.ts", "test/setup.heavy.ts", "test/setup.phones.ts"],
});

/** The built Android app over a faked phone: needs `npm run build:android` first. */
const androidApp = inNode({
  name: "android",
  include: ["test/native/**/*.test.ts"],
  globalSetup: ["test/setup.folders.ts", "test/setup.heavy.ts"],
});

/** The built app, driven in Chromium: needs `npm run build:web` first. */
const builtApp = inNode({
  name: "e2e",
  include: ["test/e2e/**/*.test.ts"],
});

/** Components and screens, drawn by Chromium. */
const components: TestProjectInlineConfiguration = {
  extends: true,
  resolve: { extensions: extensions.forBrowser },
  define: { "process.env.NODE_ENV": '"test"', global: "globalThis" },
  optimizeDeps: {
    // Every package that the screens import, or Vite reloads the page in the middle of a run.
    include: [
      "@noble/ciphers/_poly1305.js",
      "@noble/ciphers/salsa.js",
      "@noble/hashes/hkdf.js",
      "@noble/hashes/hmac.js",
      "@noble/hashes/sha2.js",
      "hash-wasm",
      "@expo-google-fonts/jetbrains-mono/400Regular",
      "@expo-google-fonts/jetbrains-mono/500Medium",
      "@expo-google-fonts/space-grotesk/400Regular",
      "@expo-google-fonts/space-grotesk/500Medium",
      "@expo-google-fonts/space-grotesk/600SemiBold",
      "@expo-google-fonts/space-grotesk/700Bold",
      "@testing-library/react",
      "@testing-library/user-event",
      "barcode-detector/ponyfill",
      "expo-asset",
      "expo-font",
      "i18next",
      "libsodium-wrappers-sumo",
      "mediabunny",
      "react",
      "react-dom",
      "react-dom/client",
      "react-i18next",
      "react-native-gesture-handler",
      "react-native-reanimated",
      "react-native-safe-area-context",
      "react-native-svg",
      "react-native-web",
      "react/jsx-dev-runtime",
      "socket.io-client",
      "uqr",
      "zustand",
    ],
    exclude: ["lucide-react-native"], // one file an icon, each served as it is
    rolldownOptions: {
      shimMissingExports: true, // Expo packages ship TypeScript with unmarked type imports
      resolve: { extensions: extensions.forBrowser },
      moduleTypes: { ".js": "jsx", ".ttf": "dataurl" },
    },
  },
  test: {
    name: "ui",
    include: ["src/**/*.test.tsx"],
    setupFiles: ["test/setup.ui.ts"],
    browser: {
      enabled: true,
      headless: true,
      screenshotFailures: false,
      provider: playwright({ launchOptions: chromiumOptions() }),
      instances: [{ browser: "chromium", viewport: { width: 412, height: 915 } }],
    },
  },
};

export default defineConfig({
  define,
  resolve: {
    alias: [
      ...alias,
      { find: /\.wasm$/, replacement: ".wasm?url&inline" }, // as in Metro, an address
    ],
  },
  test: {
    reporters: ["default", closingLine],
    projects: [logic, components, phones, androidApp, builtApp],
    setupFiles: ["test/setup.patience.ts"],
    testTimeout: 10 * PATIENCE_MS,
    hookTimeout: 10 * PATIENCE_MS,
    expect: { poll: { timeout: PATIENCE_MS } },
    retry: process.env.CI ? 1 : 0, // a shared machine can stand still for seconds
  },
});
