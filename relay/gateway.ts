import { createReadStream, statSync } from "node:fs";
import { createServer, type IncomingMessage, request, type ServerResponse } from "node:http";
import { connect, type Socket } from "node:net";
import { extname, join, normalize } from "node:path";
import { pipeline } from "node:stream";
import {
  APP_HEADERS,
  headersForRelay,
  headersFromRelay,
  isForThisComputer,
  isFromApp,
} from "./visitors";

const CONTENT_TYPES: Record<string, string> = {
  ".css": "text/css",
  ".html": "text/html; charset=utf-8",
  ".ico": "image/x-icon",
  ".jpg": "image/jpeg",
  ".js": "text/javascript",
  ".json": "application/json",
  ".mp3": "audio/mpeg",
  ".png": "image/png",
  ".svg": "image/svg+xml",
  ".ttf": "font/ttf",
  ".wasm": "application/wasm",
  ".wav": "audio/wav",
};

/** A built app, or the development server that builds it on demand. */
export type AppSource = { appFolder: string } | { devServerPort: number };

/** The local port of a relay; none, or 0, for one that can't be reached. */
export type FindRelay = (host: string, port: number) => number | undefined;

export interface Gateway {
  /** Takes any free port for 0; gives the one it took. */
  listen(port: number): Promise<number>;
  /** Ends all connections, and each new one at once, until `resume`. Its port stays its own. */
  suspend(): void;
  resume(): void;
  stop(): Promise<void>;
}

/**
 * Plays the Tor network: it carries /onion/<host>/<port>/… to the relay of that name. Nothing is
 * held back, whatever its length, and when one side ends, so does the other. It serves the app
 * too, so that each page finds its network where it came from.
 */
export function createGateway(findRelay: FindRelay, app?: AppSource): Gateway {
  const sockets = new Set<Socket>();
  let isSuspended = false;

  /** Where a request goes; undefined for one that this server answers itself. */
  function targetOf(incoming: IncomingMessage) {
    const { url = "/", headers } = incoming;
    const [, onion, port, path] = /^\/onion\/([^/]+)\/(\d+)(\/.*)$/.exec(url) ?? [];
    if (onion) {
      const relayPort = findRelay(onion, Number(port));
      const relayHeaders = { ...headersForRelay(incoming), host: `${onion}:${port}` };
      return { host: "127.0.0.1", port: relayPort, path, headers: relayHeaders, isRelay: true };
    }
    if (!app || !("devServerPort" in app)) return undefined;
    return { host: "localhost", port: app.devServerPort, path: url, headers, isRelay: false };
  }

  // Idle connections are closed by the app alone: one that was busy meanwhile would still write into them.
  const server = createServer({ requestTimeout: 0, keepAliveTimeout: 0 }, (incoming, response) => {
    const target = targetOf(incoming);
    const isAllowed = isForThisComputer(incoming) && (!target?.isRelay || isFromApp(incoming));
    if (!isAllowed)
      return void response.writeHead(403).end("This address is only for its own app.");
    if (!target) {
      if (app && "appFolder" in app) sendFile(app.appFolder, incoming, response);
      else response.writeHead(404).end();
      return;
    }
    if (!target.port) return void response.writeHead(502).end();
    const forward = request({ ...target, method: incoming.method, agent: false });
    forward.on("response", (answer) => {
      const answerHeaders = target.isRelay ? headersFromRelay(answer) : answer.headers;
      response.writeHead(answer.statusCode ?? 502, answerHeaders);
      response.flushHeaders(); // the reader of a stream waits for them before the first line
      pipeline(answer, response, () => {});
    });
    forward.on("error", () => {
      if (response.headersSent) response.destroy();
      else response.writeHead(502).end();
    });
    response.on("close", () => forward.destroy());
    incoming.pipe(forward);
  });

  server.on("upgrade", (incoming, client: Socket, head: Buffer) => {
    client.on("error", () => {});
    if (!isForThisComputer(incoming) || !isFromApp(incoming)) return void client.destroy();
    const { host, port, path, headers } = targetOf(incoming) ?? {};
    if (!port) return void client.end("HTTP/1.1 502 Bad Gateway\r\nConnection: close\r\n\r\n");
    const lines = Object.entries(headers ?? {}).map(([name, value]) => `${name}: ${value}\r\n`);
    const socket = connect({ port, host, noDelay: true }); // or each event waits for the last one's TCP ack
    socket.write(`GET ${path} HTTP/1.1\r\n${lines.join("")}\r\n`);
    socket.write(head);
    pipeline(client, socket, client, () => {});
  });
  server.on("connection", (socket) => {
    if (isSuspended) return void socket.destroy();
    sockets.add(socket);
    socket.on("close", () => sockets.delete(socket));
  });

  const endConnections = () => {
    for (const socket of sockets) socket.destroy();
  };

  return {
    suspend() {
      isSuspended = true;
      endConnections();
    },
    resume() {
      isSuspended = false;
    },
    listen: (port) =>
      new Promise((resolve, reject) => {
        server.once("error", (error: NodeJS.ErrnoException) => {
          const isTaken = error.code === "EADDRINUSE";
          reject(isTaken ? new Error(`Port ${port} is taken: end what runs there first.`) : error);
        });
        server.listen(port, "127.0.0.1", () => {
          const address = server.address();
          resolve(typeof address === "object" && address ? address.port : port);
        });
      }),
    stop: () =>
      new Promise((resolve) => {
        server.close(() => resolve());
        endConnections(); // it would wait for open lanes
      }),
  };
}

function sendFile(
  folder: string,
  { url = "/", headers }: IncomingMessage,
  response: ServerResponse,
): void {
  let path = "/";
  try {
    path = decodeURIComponent(url.split("?")[0] ?? "/");
  } catch {} // no name of a file
  let file = join(folder, normalize(`/${path}`)); // never above the folder
  let info = statSync(file, { throwIfNoEntry: false });
  if (!info?.isFile()) {
    if (extname(path)) return void response.writeHead(404).end();
    file = join(folder, "index.html"); // the app finds its own way from there
    info = statSync(file, { throwIfNoEntry: false });
    if (!info) return void response.writeHead(404).end(); // it is being built anew
  }
  // What a browser has already is asked for each time and sent once: it keeps the compiled script with it.
  const etag = `"${info.size}-${info.mtimeMs}"`;
  const cached = { etag, "cache-control": "no-cache" };
  if (headers["if-none-match"] === etag) {
    return void response.writeHead(304, { ...APP_HEADERS, ...cached }).end();
  }
  response.writeHead(200, {
    ...APP_HEADERS,
    ...cached,
    "content-type": CONTENT_TYPES[extname(file)] ?? "application/octet-stream",
  });
  pipeline(createReadStream(file), response, () => {});
}
