import { execFileSync } from "node:child_process";
import { writeFileSync } from "node:fs";
import { fileURLToPath } from "node:url";
import { playwright } from "@vitest/browser-playwright";
import { defineConfig } from "vitest/config";
import type { Reporter } from "vitest/node";

const webExtensions = [
  ".web.tsx",
  ".web.ts",
  ".web.js",
  ".tsx",
  ".ts",
  ".mjs",
  ".js",
  ".jsx",
  ".json",
];
const nodeExtensions = [".node.ts", ...webExtensions];

const findChromium = () =>
  process.env.CHROMIUM ?? execFileSync("which", ["chromium"]).toString().trim();

/** Prints the line that CI reads, and leaves the counts for the script that adds them up. */
const closingLine: Reporter = {
  onTestRunEnd(modules) {
    const tests = modules.flatMap((m) => [...m.children.allTests()]);
    const count = (state: string) => tests.filter((t) => t.result().state === state).length;
    const counts = { passed: count("passed"), failed: count("failed") };
    if (process.env.TEST_COUNTS) writeFileSync(process.env.TEST_COUNTS, JSON.stringify(counts));
    console.log(`\n${counts.passed} passed, ${counts.failed} failed`);
  },
};

export default defineConfig({
  define: { __DEV__: "true", "process.env.EXPO_OS": '"web"' },
  resolve: {
    alias: [
      { find: /^react-native$/, replacement: "react-native-web" },
      { find: /\.wasm$/, replacement: ".wasm?url&inline" }, // as in Metro, an address
      { find: /^@\//, replacement: fileURLToPath(new URL("./src/", import.meta.url)) },
    ],
  },
  test: {
    reporters: ["default", closingLine],
    projects: [
      // Logic: plain Node, no DOM, no React Native.
      {
        extends: true,
        resolve: { extensions: nodeExtensions },
        test: {
          name: "core",
          environment: "node",
          include: ["src/**/*.test.ts", "relay/**/*.test.ts", "scripts/**/*.test.ts"],
          setupFiles: ["test/setup.core.ts"],
          globalSetup: ["test/setup.folders.ts", "test/setup.heavy.ts"],
          testTimeout: 30_000, // a busy machine is no failure
        },
      },
      // Whole flows: several phones against the local relay.
      {
        extends: true,
        resolve: { extensions: nodeExtensions },
        test: {
          name: "phones",
          environment: "node",
          include: ["test/phones/**/*.test.ts"],
          setupFiles: ["test/phones/setup.ts"],
          globalSetup: ["test/setup.folders.ts", "test/setup.heavy.ts", "test/setup.phones.ts"],
          testTimeout: 60_000,
        },
      },
      // The built web app (npm run build:web first), driven in Chromium.
      {
        extends: true,
        resolve: { extensions: nodeExtensions },
        test: {
          name: "e2e",
          environment: "node",
          include: ["test/e2e/**/*.test.ts"],
          testTimeout: 60_000,
          hookTimeout: 60_000,
        },
      },
      // Components and screens: a real Chromium.
      {
        extends: true,
        resolve: { extensions: webExtensions },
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
            "expo-asset",
            "expo-font",
            "i18next",
            "libsodium-wrappers-sumo",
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
            "zustand",
          ],
          exclude: ["lucide-react-native"], // one file an icon, each served as it is
          rolldownOptions: {
            shimMissingExports: true, // Expo packages ship TypeScript with unmarked type imports
            resolve: { extensions: webExtensions },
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
            provider: playwright({
              launchOptions: {
                executablePath: findChromium(),
                args: process.getuid?.() === 0 ? ["--no-sandbox"] : [],
              },
            }),
            instances: [{ browser: "chromium", viewport: { width: 412, height: 915 } }],
          },
        },
      },
    ],
  },
});
