/** The gateway's addresses of a relay's onion host. */
interface OnionRoute {
  /** Of the plain request. */
  url: string;
  /** Of the Socket.IO server behind the same host and port. */
  socketPath: string;
}

const ONION_HOST = /^[a-z2-7]{56}\.onion$/;

/** Only onion hosts can be reached: nothing is ever fetched past the gateway. */
export function routeOf(gateway: string, url: string): OnionRoute {
  const { protocol, hostname, port, pathname, search } = new URL(url);
  if (protocol !== "http:" || !ONION_HOST.test(hostname)) throw new Error("host unreachable");
  const host = `/onion/${hostname}/${port || 80}`;
  return { url: `${gateway}${host}${pathname}${search}`, socketPath: `${host}/socket.io/` };
}
