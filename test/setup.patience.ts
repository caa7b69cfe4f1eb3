import { vi } from "vitest";
import { PATIENCE_MS } from "./patience.mjs";

const { waitFor } = vi;
vi.waitFor = (check, options) =>
  waitFor(check, typeof options === "number" ? options : { timeout: PATIENCE_MS, ...options });
