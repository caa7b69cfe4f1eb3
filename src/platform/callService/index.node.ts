import { guarded } from "../faults";
import type { OrvelCallServiceModule } from "./types";

/** What the phone's notification says; null while there is none. */
let shown: { title: string; text: string } | null = null;

export const shownCallService = () => shown;

export const callService: OrvelCallServiceModule | null = {
  start: (title, text) =>
    guarded("callService", "start", () => {
      shown = { title, text };
    }),
  async stop() {
    shown = null;
  },
};
