import { useEffect, useRef, useState } from "react";
import { randomUuid } from "@/crypto/uuid";
import { discardFiles } from "@/platform/files/discardFiles";
import { postVoice } from "./posting";

export interface VoiceNote {
  /** The same for each try. */
  id: string;
  file: string;
  durationMs: number;
  isSending: boolean;
}

/** Recorded notes that don't stand in the channel yet. They go with the feed. */
export function useVoiceNotes(channelId: string) {
  const [notes, setNotes] = useState<readonly VoiceNote[]>([]);
  /** Null once the feed is closed. */
  const latest = useRef<readonly VoiceNote[] | null>(notes);
  const change = (next: readonly VoiceNote[]) => {
    latest.current = next;
    setNotes(next);
  };
  useEffect(() => {
    latest.current ??= [];
    return () => {
      const unsent = latest.current?.filter(({ isSending }) => !isSending) ?? [];
      discardFiles(unsent.map(({ file }) => file));
      latest.current = null;
    };
  }, []);

  const othersThan = ({ id }: VoiceNote) => (latest.current ?? []).filter((one) => one.id !== id);
  const remove = (note: VoiceNote) => {
    discardFiles([note.file]);
    if (latest.current) change(othersThan(note));
  };
  const send = async (note: VoiceNote) => {
    change([...othersThan(note), { ...note, isSending: true }]);
    const isSent = await postVoice(channelId, note);
    if (isSent || !latest.current) remove(note);
    else change([...othersThan(note), { ...note, isSending: false }]);
  };
  return {
    notes,
    /** Whoever gives the file doesn't need it any more. */
    sendNew: (file: string, durationMs: number) =>
      void send({ id: randomUuid(), file, durationMs, isSending: true }),
    sendAgain: (note: VoiceNote) => void send(note),
    remove,
  };
}
