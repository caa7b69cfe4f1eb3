import type { HeadlessTasks } from "./types";

export const headlessTasks: HeadlessTasks = { register() {} };
