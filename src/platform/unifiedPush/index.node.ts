import { existsSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { phoneFolder } from "../storage/phoneFolder.node";
import { createPushStandIn, NO_PUSH, type PushState } from "./standIn";

/** The distributor is another app: what it knows stays there while this one is closed. */
const fileIn = (folder: string) => join(folder, "unifiedPush.json");

export function readPushState(folder: string): PushState {
  const file = fileIn(folder);
  return existsSync(file) ? JSON.parse(readFileSync(file, "utf8")) : NO_PUSH;
}

function write(state: PushState): void {
  const file = fileIn(phoneFolder());
  if (isDeepStrictEqual(state, NO_PUSH)) rmSync(file, { force: true });
  else writeFileSync(file, JSON.stringify(state));
}

/** For tests: as the user does, by their package names. */
export const installDistributors = (...distributors: string[]): void =>
  write({ ...readPushState(phoneFolder()), distributors });

export const unifiedPush = createPushStandIn(() => readPushState(phoneFolder()), write);
