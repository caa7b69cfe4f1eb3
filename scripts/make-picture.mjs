// Makes the picture in README.md from the built app: node scripts/make-picture.mjs
import { ensurePackages } from "./setup.mjs";
import { importForNode } from "./vite.mjs";

ensurePackages();
const { main } = await importForNode("/scripts/picture/main.ts");
await main("assets/screens.png");
process.exit(0);
