/** What the user calls the thing that Corvane runs in: its own app, or a page of a browser. */
export type Host = "app" | "browser";

/** Ends the script and runs it from its beginning, in the window that is open. */
export type StartAnew = () => Promise<void>;
