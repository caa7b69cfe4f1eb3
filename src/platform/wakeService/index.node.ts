/*
 * Remembers the labels and whether the service runs in one shared object, of which tests get a
 * copy that they can change without effect.
 */
import { guarded } from "../faults";
import type { OrvelWakeServiceModule } from "./types";

const service = { title: "", text: "", isRunning: false };

export const shownWakeService = () => ({ ...service });

export const wakeService: OrvelWakeServiceModule | null = {
  async setLabels(title, text) {
    Object.assign(service, { title, text });
  },
  start: () =>
    guarded("wakeService", "start", () => {
      service.isRunning = true;
    }),
  async stop() {
    service.isRunning = false;
  },
};
