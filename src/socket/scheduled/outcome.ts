/**
 * "failed": it never goes out. "refused" counts as an attempt, of which there are three.
 * "unanswered": the next try is as good as the first. "waits": it couldn't be tried yet. "withdrawn":
 * the user doesn't want it any more, or not as it was.
 */
export type Outcome = "sent" | "failed" | "refused" | "unanswered" | "waits" | "withdrawn";

export const MAX_ATTEMPTS = 3;
