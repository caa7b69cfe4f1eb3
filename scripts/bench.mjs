// Prints how long the costly steps take, beside one X25519 operation of the same run.
import { ensurePackages } from "./setup.mjs";
import { importForNode } from "./vite.mjs";

ensurePackages();
const { main } = await importForNode("/scripts/bench/main.ts");
await main(process.argv.slice(2));
process.exit(0);
