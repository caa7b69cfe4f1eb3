/*
 * Sends a message and its deletion through the receiving code in either order, while a third
 * person's message already holds the same id.
 */
import { expect, it } from "vitest";
import {
  introduce,
  newPerson,
  receive,
  send,
  sendPayload,
  startFakeRelay,
  texts,
} from "../../../test/people";

it.each([
  ["after", [0, 1], [""]],
  ["before", [1, 0], []],
])(
  "a deletion that comes %s a message finds it, though somebody else has taken its id",
  async (...row) => {
    const [, order, left] = row;
    startFakeRelay();
    const [own, peer, mallory] = [await newPerson(), await newPerson(), await newPerson()];
    for (const other of [peer, mallory]) {
      await introduce(own, other);
      await introduce(other, own);
    }
    await send(mallory, own, "mine", "taken");
    await receive(own);
    await send(peer, own, "secret", "taken");
    await sendPayload(peer, own, { type: "msg_delete", text: "taken" }, "deletion");
    const waiting = own.waiting.splice(0);
    // The message waits at place 0 and the deletion at 1, so [1, 0] brings the deletion first. The
    // message then counts as known and is not stored.
    await receive(
      own,
      order.flatMap((place) => waiting[place] ?? []),
    );
    expect(await texts(own, peer)).toEqual(left);
    expect(await texts(own, mallory)).toEqual(["mine"]);
  },
);
