import { createHmac } from "node:crypto";

/** They end by themselves: the server needs only the secret to check them. */

const LIFETIME_S = 3600;

export const passwordOf = (secret: string, username: string): string =>
  createHmac("sha1", secret).update(username).digest("base64");

export function turnCredentials(secret: string, name: string, now: number) {
  const username = `${Math.floor(now / 1000) + LIFETIME_S}:${name}`;
  return { username, credential: passwordOf(secret, username) };
}
