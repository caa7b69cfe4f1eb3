// What Vite needs to know of the app's code. Its builds are Metro's work; tests, benchmarks and the
// relays run the same code through Vite.
import { fileURLToPath } from "node:url";

const forBrowser = [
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

/** Of the variants of a platform service, the first that exists is taken. */
export const extensions = { forBrowser, forNode: [".node.ts", ...forBrowser] };

export const alias = [
  { find: /^react-native$/, replacement: "react-native-web" },
  {
    find: "@react-native/assets-registry/registry",
    replacement: "react-native-web/asset-registry",
  },
  { find: /^@\//, replacement: fileURLToPath(new URL("../src/", import.meta.url)) },
];

export const define = { __DEV__: "true", "process.env.EXPO_OS": '"web"' };

/** Runs a module of TypeScript in Node. What it imports later is loaded when its turn comes. */
export async function importForNode(path) {
  const { createServer, createServerModuleRunner } = await import("vite");
  const server = await createServer({
    configFile: false,
    appType: "custom",
    server: { middlewareMode: true, hmr: false, ws: false, watch: null },
    define,
    resolve: { extensions: extensions.forNode, alias },
  });
  return createServerModuleRunner(server.environments.ssr).import(path);
}
