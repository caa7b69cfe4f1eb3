import type { IncomingMessage, ServerResponse } from "node:http";
import { parseJson } from "@/utils/json";
import { Refusal } from "./input";
import type { TestControls } from "./testControls";

interface RelayRequest {
  /** What stands in the path's place named ":…". */
  param: string;
  query: URLSearchParams;
  /** The parsed JSON body, or the octets of a route that takes them. */
  body: unknown;
}

interface Reply {
  status: number;
  /** Octets go out as they are, anything else as JSON. */
  body?: unknown;
  /** Keeps the response open and writes to it. */
  stream?: (response: ServerResponse) => void;
}

export interface Route {
  /** "GET /identity/:id" */
  name: string;
  /** The onion host's port that it answers on. */
  onionPort?: number;
  octets?: true;
  maxBytes?: number;
  handle(request: RelayRequest): Reply;
}

const DEFAULT_ONION_PORT = 80;
const MAX_JSON_BYTES = 1 << 20;

/** Answers every request, whatever it holds; the first route that fits takes it. */
export function createRouter(routes: readonly Route[], controls: TestControls) {
  const table = routes.map((route) => {
    const [method, path = ""] = route.name.split(" ");
    return { route, method, pattern: new RegExp(`^${path.replace(/:\w+/, "([^/]+)")}$`) };
  });

  /** Undefined when a test makes the answer get lost. */
  async function answer(request: IncomingMessage): Promise<Reply | undefined> {
    const url = new URL(request.url ?? "/", "http://relay");
    const asked = /\.onion(?::(\d+))?$/.exec(request.headers.host ?? "");
    const onionPort = Number(asked?.[1] ?? DEFAULT_ONION_PORT);
    for (const { route, method, pattern } of table) {
      const match = pattern.exec(url.pathname);
      const isPort = (route.onionPort ?? DEFAULT_ONION_PORT) === onionPort;
      if (!match || !isPort || method !== request.method) continue;
      const octets = await readBody(request, route.maxBytes ?? MAX_JSON_BYTES);
      const body = route.octets || octets.length === 0 ? octets : parseJson(octets.toString());
      if (body === undefined) throw new Refusal("malformed");
      const param = decodeURIComponent(match[1] ?? "");
      return controls.run(
        route.name,
        body,
        () => route.handle({ param, query: url.searchParams, body }),
        ({ status = 500, answer }) => ({ status, body: answer ?? { error: "spoilt" } }),
      );
    }
    throw new Refusal("no_such_route", 404);
  }

  return async (request: IncomingMessage, response: ServerResponse): Promise<void> => {
    let reply: Reply | undefined;
    try {
      reply = await answer(request);
    } catch (error) {
      const { status, code, details } =
        error instanceof Refusal ? error : new Refusal("malformed_request");
      reply = { status, body: { error: code, ...details } };
    }
    if (!reply) response.destroy();
    else if (reply.stream) reply.stream(response);
    else send(response, reply);
  };
}

function send(response: ServerResponse, { status, body = {} }: Reply): void {
  const isOctets = body instanceof Uint8Array;
  const type = isOctets ? "application/octet-stream" : "application/json";
  response.writeHead(status, { "content-type": type });
  response.end(isOctets ? body : JSON.stringify(body));
}

/** Reads a body that is too long to its end as well: the client hears its answer only then. */
async function readBody(request: IncomingMessage, maxBytes: number): Promise<Buffer> {
  const chunks: Buffer[] = [];
  let length = 0;
  for await (const chunk of request) {
    length += chunk.length;
    if (length <= maxBytes) chunks.push(chunk);
  }
  if (length > maxBytes) throw new Refusal("too_large", 413);
  return Buffer.concat(chunks);
}
