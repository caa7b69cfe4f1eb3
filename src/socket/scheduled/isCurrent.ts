import { getScheduled } from "@/db/local";
import type { ScheduledMessage } from "@/types/queue";

/** False once the user has cancelled it, or has put another post in its place. */
export const isCurrent = async ({ id, createdAt }: ScheduledMessage): Promise<boolean> =>
  (await getScheduled(id))?.createdAt === createdAt;
