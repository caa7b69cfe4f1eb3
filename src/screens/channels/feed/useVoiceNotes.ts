import { randomUuid } from "@/crypto/uuid";
import { discardFiles } from "@/platform/files/discardFiles";
import type { VoiceNote } from "@/store/channels/unposted";
import { postVoice } from "./posting";
import { useUnposted } from "./useUnposted";

/** Recorded notes that don't stand in the channel yet. They wait there until they are posted or taken away. */
export function useVoiceNotes(channelId: string) {
  const { unposted, now, change } = useUnposted(channelId);
  const remove = (note: VoiceNote) => {
    discardFiles([note.file]);
    change({ notes: now().notes.filter(({ id }) => id !== note.id) });
  };
  const mark = (note: VoiceNote, isSending: boolean) =>
    change({ notes: now().notes.map((one) => (one.id === note.id ? { ...one, isSending } : one)) });
  const send = async (note: VoiceNote) => {
    mark(note, true);
    if (await postVoice(channelId, note)) remove(note);
    else mark(note, false);
  };
  return {
    notes: unposted.notes,
    /** Whoever gives the file doesn't need it any more. */
    sendNew(file: string, durationMs: number): void {
      const note = { id: randomUuid(), file, durationMs, isSending: true };
      change({ notes: [...now().notes, note] });
      void send(note);
    },
    sendAgain: (note: VoiceNote) => void send(note),
    remove,
  };
}
