import { io, type Socket } from "socket.io-client";
import type { TorEmitter } from "./events";
import { routeOf } from "./network";
import { delayed, isAnswerLost } from "./troubles";

const RECONNECT_MS = 500;
const MAX_RECONNECT_MS = 5000;

/** The Socket.IO connections that the module keeps up for the app. */
export function createLanes({ emit }: TorEmitter, gateway: () => string) {
  const lanes = new Map<string, Socket>();

  async function report(id: string, event: string, args: unknown[]): Promise<void> {
    await delayed();
    emit("OrvelTorSio", { id, event, args: JSON.stringify(args) });
  }

  /** Socket.IO's client gives up when the relay itself hangs up or refuses; a lane goes on. */
  function redial(id: string, socket: Socket): void {
    if (socket.active) return;
    setTimeout(() => {
      if (lanes.get(id) === socket) socket.connect();
    }, RECONNECT_MS);
  }

  return {
    connect(id: string, url: string, auth: Record<string, string>, events: string[]): void {
      this.disconnect(id);
      const socket = io(gateway(), {
        path: routeOf(gateway(), url).socketPath,
        transports: ["websocket"], // Chromium allows a page few connections of the other kind
        forceNew: true,
        auth,
        reconnectionDelay: RECONNECT_MS,
        reconnectionDelayMax: MAX_RECONNECT_MS,
      });
      lanes.set(id, socket);
      socket.on("connect", () => void report(id, "connect", []));
      socket.on("disconnect", (reason) => {
        void report(id, "disconnect", [reason]);
        redial(id, socket);
      });
      socket.on("connect_error", ({ message }) => {
        void report(id, "connect_error", [{ message }]);
        redial(id, socket);
      });
      socket.onAny((event: string, ...args: unknown[]) => {
        if (events.includes(event)) void report(id, event, args);
      });
    },

    /** What is sent while the lane is down is lost: it would come before the new login. */
    async send(id: string, event: string, payload: unknown, ackId: string | null): Promise<void> {
      await delayed();
      const socket = lanes.get(id);
      if (!socket?.connected) return;
      if (!ackId) return void socket.emit(event, payload);
      socket.emit(event, payload, (...args: unknown[]) => {
        if (!isAnswerLost()) void report(id, `__ack:${ackId}`, args);
      });
    },

    disconnect(id: string): void {
      const socket = lanes.get(id);
      lanes.delete(id);
      socket?.removeAllListeners().offAny().disconnect();
    },

    /** Cuts every connection as a lost circuit does. The lanes come back by themselves. */
    drop(): void {
      for (const socket of lanes.values()) socket.io.engine?.close();
    },
  };
}
