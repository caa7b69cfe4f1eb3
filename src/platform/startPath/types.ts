/** The path by which the page was opened; empty on a phone. */
export type StartPath = () => string;
