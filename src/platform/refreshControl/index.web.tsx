import type { RefreshControl as Contract } from "./types";

/** Pages aren't pulled. A list that stands on its head would be turned over twice by a frame. */
export const RefreshControl: Contract = ({ children }) => <>{children}</>;
