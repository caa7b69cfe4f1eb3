import { afterAll, afterEach, beforeEach } from "vitest";
import { countStarted, endStarted, throwCrash } from "./started";

let startedBefore = 0;
beforeEach(() => {
  startedBefore = countStarted();
});
afterEach(async () => {
  await endStarted(startedBefore);
  throwCrash();
});
afterAll(() => endStarted());
