import { primitives } from "./primitives";
import { ratchetOperations } from "./ratchet";
import type { OrvelSodiumModule } from "./types";
import { vault } from "./vault";

/** The crypto module where there is no native one: browser and Node. */
export const OrvelSodium: OrvelSodiumModule = { ...primitives, ...vault, ...ratchetOperations };
