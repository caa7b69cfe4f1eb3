/** What the user calls the thing that Corvane runs in: its own app, or a page of a browser. */
export type Host = "app" | "browser";
