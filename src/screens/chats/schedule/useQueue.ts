import { useEffect, useMemo, useState } from "react";
import { DECRYPTION_ERROR, decryptBody } from "@/db/local";
import { useScheduledMessages } from "@/store/scheduledMessages";
import type { ScheduledMessage } from "@/types/queue";

/** What waits for its time, of a group or channel. `isWanted` must stay the same function. */
export function useQueue(isWanted: (row: ScheduledMessage) => boolean): ScheduledMessage[] {
  const scheduled = useScheduledMessages((s) => s.scheduled);
  useEffect(
    () =>
      void useScheduledMessages
        .getState()
        .loadPending()
        .catch(() => {}),
    [],
  );
  return useMemo(() => scheduled.filter(isWanted), [scheduled, isWanted]);
}

/** Empty when it can't be read. */
export async function readPostText({ encryptedPayload }: ScheduledMessage): Promise<string> {
  const text = await decryptBody(encryptedPayload);
  return text === DECRYPTION_ERROR ? "" : text;
}

/** What `read` finds in each row, by id: all of it at once. `read` must stay the same function. */
export function useOpened<Found>(
  queue: readonly ScheduledMessage[],
  read: (row: ScheduledMessage) => Promise<Found>,
): Readonly<Record<string, Found>> {
  const [opened, setOpened] = useState<Readonly<Record<string, Found>>>({});
  useEffect(() => {
    let isWanted = true;
    Promise.all(queue.map(async (row) => [row.id, await read(row)] as const)).then(
      (found) => isWanted && setOpened(Object.fromEntries(found)),
      () => {},
    );
    return () => {
      isWanted = false;
    };
  }, [queue, read]);
  return opened;
}
