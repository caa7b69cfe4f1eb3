/*
 * Turns chats, contacts and a few settings into one indented JSON file. The payload is built from
 * a source object that carries the data and a message loader, so the shaping itself reads no
 * store; the last step gathers that source from the stores and the chat reader, then writes the
 * result.
 */
import type { Contact } from "@/types/contact";
import type { Group } from "@/types/group";
import type { Message } from "@/types/message";
import { utf8 } from "@/utils/encoding";
import { GUARD } from "@/utils/textGuard";
import { chatReader, readPeople } from "./backup/chats";
import { EXPORT_PREFIX, type ExportedFile, writeExported } from "./backup/exportedFiles";
import { withoutMedia } from "./backup/mediaMarkers";
import { useIdentity } from "./identity";
import { type Preferences, usePreferences } from "./preferences";

/** The user's data in a file that anybody can read: no keys, no media, and no way back. */

export const OMITTED_ATTACHMENT = "[attachment omitted]";

export interface ExportPick {
  messages: boolean;
  contacts: boolean;
  settings: boolean;
}

type ExportedSettings = Pick<Preferences, "readReceipts" | "typingIndicator" | "blockScreenshots">;

export function exportBody(message: Message): string {
  // Comes before the media check, so a deleted photo gives an empty body and not the placeholder.
  if (message.deleted) return "";
  // The placeholder replaces the whole body, including any text that stood beside the media.
  const hasMedia = message.mediaUri || withoutMedia(message.body).hadMedia;
  // In a group it stands behind the sender's name.
  return hasMedia ? OMITTED_ATTACHMENT : message.body.replace(GUARD, "");
}

export const toExportedMessage = (message: Message, isGroup: boolean) => ({
  id: message.id,
  direction: message.direction,
  body: exportBody(message),
  createdAt: new Date(message.createdAt).toISOString(),
  type: message.type ?? "text",
  deleted: message.deleted === true,
  ...(isGroup && message.senderId && { senderId: message.senderId }),
});

interface ExportSource {
  orvelId: string | null;
  contacts: readonly Contact[];
  groups: readonly Group[];
  pick: ExportPick;
  settings: ExportedSettings;
  /** Oldest first. A chat for which it fails is left out. */
  loadMessages: (chatId: string) => Promise<Message[]>;
  now?: number;
}

export async function buildExportPayload(source: ExportSource) {
  const { orvelId, contacts, groups, pick, loadMessages, now = Date.now() } = source;
  // Picked one by one because the caller passes the entire preferences state; whatever isn't named
  // here stays out of the file.
  const { readReceipts, typingIndicator, blockScreenshots } = source.settings;
  const conversations: Record<string, ReturnType<typeof toExportedMessage>[]> = {};
  let totalMessages = 0;
  const add = async (title: string, chatId: string, isGroup: boolean) => {
    // A failed load becomes an empty list, so one bad chat is skipped like an empty one and the
    // rest are still exported.
    const messages = await loadMessages(chatId).catch(() => []);
    if (messages.length === 0) return;
    conversations[title] = messages.map((message) => toExportedMessage(message, isGroup));
    totalMessages += messages.length;
  };
  if (pick.messages) {
    // The ID in the title keeps chats apart: two contacts named Nora would otherwise share one
    // key, and the later would overwrite the earlier.
    for (const { name, orvelId: id } of contacts) await add(`${name} (${id})`, id, false);
    for (const { name, id } of groups) await add(`group: ${name} (${id})`, id, true);
  }
  return {
    version: 2,
    exportedAt: new Date(now).toISOString(),
    orvelId,
    contacts: pick.contacts
      ? contacts.map(({ name, orvelId: id, verified, color }) => {
          // Naming the fields keeps the rest of the contact, such as its public keys, out of the
          // file.
          return { name, orvelId: id, verified, color };
        })
      : [],
    conversations,
    totalMessages,
    settings: pick.settings ? { readReceipts, typingIndicator, blockScreenshots } : null,
  };
}

export async function writeExport(pick: ExportPick): Promise<ExportedFile> {
  const { read, finish } = chatReader();
  const payload = await buildExportPayload({
    orvelId: useIdentity.getState().identity?.orvelId ?? null,
    ...(await readPeople()),
    pick,
    settings: usePreferences.getState(),
    loadMessages: read,
  });
  // Has to follow the payload, since the chats are read while that is being built.
  const unread = finish();
  const name = `${EXPORT_PREFIX}${Date.now()}.json`;
  const uri = await writeExported(name, utf8(JSON.stringify(payload, null, 2)));
  return { uri, name, unread };
}
