import { primitives } from "./sodium/primitives";
import { ratchetOperations } from "./sodium/ratchet";
import { vault } from "./sodium/vault";
import type { OrvelSodiumModule } from "./sodium.types";

/** The crypto module where there is no native one: browser and Node. */
export const OrvelSodium: OrvelSodiumModule = { ...primitives, ...vault, ...ratchetOperations };
