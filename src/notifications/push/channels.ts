import type { NotificationCategories, NotificationChannel } from "@/platform/notifications/types";

const GREEN = "#5bf2b9";
const RED = "#ff6b6b";

export const MESSAGE_SOUND = "msg_received.mp3";
export const CALL_SOUND = "call_incoming.mp3";

export const CHANNELS = [
  {
    id: "corvane-messages",
    name: "Mensajes",
    importance: "high",
    vibrationMs: [0, 250, 250, 250],
    lightColor: GREEN,
    sound: MESSAGE_SOUND,
    showsBadge: true,
  },
  {
    id: "corvane-calls",
    name: "Llamadas",
    importance: "max",
    vibrationMs: [0, 500, 200, 500],
    lightColor: GREEN,
    sound: CALL_SOUND,
    bypassesDoNotDisturb: true,
  },
  {
    id: "corvane-security",
    name: "Seguridad",
    importance: "max",
    vibrationMs: [0, 100, 100, 100, 100, 100],
    lightColor: RED,
    sound: "default",
    bypassesDoNotDisturb: true,
  },
] as const satisfies readonly NotificationChannel[];

export const CATEGORIES = {
  "corvane-message": [
    {
      id: "REPLY",
      title: "Responder",
      input: { placeholder: "Mensaje cifrado…", submit: "Enviar" },
    },
    { id: "MARK_READ", title: "Marcar leído" },
  ],
  "corvane-call": [
    { id: "ACCEPT_CALL", title: "Contestar", opensApp: true },
    { id: "DECLINE_CALL", title: "Rechazar", isDestructive: true },
  ],
  "corvane-groupcall": [
    { id: "JOIN_GROUPCALL", title: "Unirse", opensApp: true },
    { id: "DISMISS_GROUPCALL", title: "Descartar", isDestructive: true },
  ],
} as const satisfies NotificationCategories;
