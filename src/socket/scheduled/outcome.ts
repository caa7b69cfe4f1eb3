/**
 * "failed": it never goes out. "refused" counts as an attempt, of which there are three.
 * "unanswered": the next try is as good as the first. "held": so it is, and no other post waits for it.
 * "waits": it couldn't be tried yet. "withdrawn": the user doesn't want it any more, or not as it was.
 */
export type Outcome = "sent" | "failed" | "refused" | "unanswered" | "held" | "waits" | "withdrawn";

export const MAX_ATTEMPTS = 3;
