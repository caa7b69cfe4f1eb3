/*
 * Runs a real TURN server and talks to it over UDP, with a new server for each test. A client
 * signs its requests as a phone would and boils the answer down to "ok" or an error number. The
 * test lets short-lived credentials end during a call, then tries what their owner, a second
 * socket and a second user may still do.
 */
import { createHash } from "node:crypto";
import { createSocket, type Socket } from "node:dgram";
import { once } from "node:events";
import { setTimeout as pause } from "node:timers/promises";
import { afterEach, beforeEach, expect, it } from "vitest";
import { haveEnded, turnCredentials } from "./credentials";
import { type Attribute, build, FIELD, METHOD, numberOf, packAddress, parse } from "./message";
import { startTurn, type TurnServer } from "./server";

const SECRET = "secret";
const PEER: Attribute = [FIELD.peer, packAddress({ address: "127.0.0.1", port: 9 })];

let server: TurnServer;
const clients: Socket[] = [];

beforeEach(async () => {
  server = await startTurn(SECRET);
});
afterEach(() => {
  server.stop();
  for (const client of clients.splice(0)) client.close();
});

/** Gives what the server answers: "ok", or the number of its refusal. */
function newClient() {
  const socket = createSocket("udp4");
  clients.push(socket);
  const port = Number(server.urls[0]?.split(":").at(-1));
  return async (
    { username, credential }: ReturnType<typeof turnCredentials>,
    method: number,
    ...rest: Attribute[]
  ) => {
    // Must be built like the key in signerOf, with the server's realm, or the answer is 401.
    const key = createHash("md5").update(`${username}:local:${credential}`).digest();
    const name: Attribute = [FIELD.username, Buffer.from(username)];
    // The id is the same in all requests, so answers are matched by order: await one before
    // sending the next.
    socket.send(build(method, Buffer.alloc(12, 1), [name, ...rest], key), port, "127.0.0.1");
    const [answer] = (await once(socket, "message")) as [Buffer];
    const error = parse(answer)?.fields.get(FIELD.error);
    // The hundreds stand in one byte and the rest in the next: 4 and 41 give 441.
    return error ? (error[2] ?? 0) * 100 + (error[3] ?? 0) : "ok";
  };
}

it("lets a call go on whose credentials have ended, and nobody else begin or end one with them", async () => {
  const [anna, ben] = [newClient(), newClient()];
  const credentials = turnCredentials(SECRET, "anna", 2);
  expect(await anna(credentials, METHOD.allocate)).toBe("ok");
  while (!haveEnded(credentials.username)) await pause(50);
  expect(await anna(credentials, METHOD.refresh)).toBe("ok");
  expect(await anna(credentials, METHOD.permit, PEER)).toBe("ok");
  // The channel is in the upper two bytes, here 0x4000; the server reads no more than these.
  const channel: Attribute = [FIELD.channel, numberOf(0x40000000, 4)];
  expect(await anna(credentials, METHOD.bind, PEER, channel)).toBe("ok");

  // The same credentials from another port: the server knows no allocation there, so their end
  // counts.
  expect(await ben(credentials, METHOD.allocate)).toBe(401);
  const others = turnCredentials(SECRET, "ben");
  // Valid credentials, but on a socket whose allocation belongs to anna. The last refresh shows
  // that the lifetime of 0 didn't end it.
  expect(await anna(others, METHOD.refresh, [FIELD.lifetime, numberOf(0, 4)])).toBe(441);
  expect(await anna({ ...credentials, credential: "guessed" }, METHOD.refresh)).toBe(401);
  expect(await anna(credentials, METHOD.refresh)).toBe("ok");
});
