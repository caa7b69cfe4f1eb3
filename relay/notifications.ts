/*
 * Streams JSON lines to a listener: `open` once it is connected, then `message` for each envelope
 * put into the mailbox, without anything of the envelope itself. The topic is the mailbox id in
 * base64url, and closing the response ends the subscription.
 */
import type { Route } from "./http";
import type { Mailboxes } from "./mailboxes";

const NOTIFICATION_PORT = 8090;

/** A line of JSON for each envelope that reaches the mailbox named by the topic. */
export function notificationRoutes(mailboxes: Mailboxes): Route[] {
  return [
    {
      name: "GET /:topic/json",
      onionPort: NOTIFICATION_PORT,
      handle: ({ param: topic }) => ({
        status: 200,
        stream(response) {
          const write = (event: string) => response.write(`${JSON.stringify({ event, topic })}\n`);
          response.writeHead(200, { "content-type": "application/x-ndjson" });
          write("open");
          const mailboxId = Buffer.from(topic, "base64url").toString("base64");
          const stop = mailboxes.receive(mailboxId, () => {
            write("message");
            // Only a notice went out, so `put` must not count the envelope as handed over.
            return false;
          });
          response.on("close", stop);
        },
      }),
    },
  ];
}
