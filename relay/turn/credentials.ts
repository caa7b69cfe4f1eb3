import { createHmac } from "node:crypto";

/** They end by themselves: the server needs only the secret to check them. */

const LIFETIME_S = 3600;

export const passwordOf = (secret: string, username: string): string =>
  createHmac("sha1", secret).update(username).digest("base64");

export function turnCredentials(secret: string, name: string, lifetimeS = LIFETIME_S) {
  const username = `${Math.floor(Date.now() / 1000) + lifetimeS}:${name}`;
  return { username, credential: passwordOf(secret, username) };
}

export const haveEnded = (username: string): boolean =>
  !(Number.parseInt(username, 10) * 1000 > Date.now());
