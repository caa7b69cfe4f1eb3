// Twenty phones write to each other while everything goes wrong: npm run soak [minutes] [seed]
import { ensurePackages } from "./setup.mjs";
import { importForNode } from "./vite.mjs";

ensurePackages();
const { main } = await importForNode("/scripts/soak/main.ts");
process.exit((await main(process.argv.slice(2))) ? 0 : 1);
