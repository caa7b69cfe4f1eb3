import { create } from "zustand";
import type { CallStream } from "@/platform/webrtc/types";

export type GroupCallStatus =
  "idle" | "ringing-out" | "ringing-in" | "connecting" | "in-call" | "ended";

/** Another member in the call. */
export interface GroupCallParticipant {
  orvelId: string;
  stream: CallStream | null;
  connected: boolean;
  muted: boolean;
}

interface GroupCallData {
  callId: string | null;
  groupId: string | null;
  groupName: string | null;
  /** Who has started the call, as far as this phone knows. Null: it goes on without that one. */
  initiator: string | null;
  status: GroupCallStatus;
  participants: GroupCallParticipant[];
  localStream: CallStream | null;
  muted: boolean;
  /** Epoch ms; when it first was "in-call". */
  startedAt: number | null;
  /** A floating bar, outside the group's chat. */
  minimized: boolean;
}

interface GroupCallState extends GroupCallData {
  startOutgoing(
    callId: string,
    groupId: string,
    groupName: string,
    participants: readonly string[],
    initiator?: string | null,
  ): void;
  /**
   * Nobody calls it, and with it "ringing-in" and what answers it rest: a group's call is announced by a
   * notification and a line in the group, and doesn't ring.
   */
  startIncoming(callId: string, groupId: string, groupName: string, initiator: string): void;
  /** To another call of the same group. The microphone stays open, and the time runs on. */
  moveTo(callId: string, initiator: string | null): void;
  setInitiator(initiator: string | null): void;
  addParticipant(orvelId: string): void;
  removeParticipant(orvelId: string): void;
  setParticipantStream(orvelId: string, stream: CallStream): void;
  setParticipantConnected(orvelId: string, connected: boolean): void;
  setLocalStream(localStream: CallStream | null): void;
  setStatus(status: GroupCallStatus): void;
  setMuted(muted: boolean): void;
  setMinimized(minimized: boolean): void;
  reset(): void;
}

const NO_CALL: GroupCallData = {
  callId: null,
  groupId: null,
  groupName: null,
  initiator: null,
  status: "idle",
  participants: [],
  localStream: null,
  muted: false,
  startedAt: null,
  minimized: false,
};

const newParticipant = (orvelId: string): GroupCallParticipant => ({
  orvelId,
  stream: null,
  connected: false,
  muted: false,
});

/** The one group call that this phone takes part in. It lives in memory alone. */
export const useGroupCall = create<GroupCallState>()((set) => {
  const change = (orvelId: string, update: Partial<GroupCallParticipant>) =>
    set(({ participants }) => ({
      participants: participants.map((one) =>
        one.orvelId === orvelId ? { ...one, ...update } : one,
      ),
    }));
  return {
    ...NO_CALL,

    startOutgoing: (callId, groupId, groupName, participants, initiator = null) =>
      set(({ minimized }) => ({
        ...NO_CALL,
        callId,
        groupId,
        groupName,
        initiator,
        minimized,
        status: "ringing-out",
        participants: participants.map(newParticipant),
      })),
    startIncoming: (callId, groupId, groupName, initiator) =>
      set(({ minimized }) => ({
        ...NO_CALL,
        callId,
        groupId,
        groupName,
        initiator,
        minimized,
        status: "ringing-in",
      })),
    moveTo: (callId, initiator) => set({ callId, initiator, participants: [] }),
    setInitiator: (initiator) => set({ initiator }),
    addParticipant: (orvelId) =>
      set((state) =>
        state.participants.some((one) => one.orvelId === orvelId)
          ? state
          : { participants: [...state.participants, newParticipant(orvelId)] },
      ),
    removeParticipant: (orvelId) =>
      set(({ participants }) => ({
        participants: participants.filter((one) => one.orvelId !== orvelId),
      })),
    setParticipantStream: (orvelId, stream) => change(orvelId, { stream }),
    setParticipantConnected: (orvelId, connected) => change(orvelId, { connected }),
    setLocalStream: (localStream) => set({ localStream }),
    setStatus: (status) =>
      set(({ startedAt }) => ({
        status,
        startedAt: status === "in-call" ? (startedAt ?? Date.now()) : startedAt,
      })),
    setMuted: (muted) => set({ muted }),
    setMinimized: (minimized) => set({ minimized }),
    reset: () => set(NO_CALL),
  };
});

export const isGroupCallRunning = (): boolean =>
  !["idle", "ended"].includes(useGroupCall.getState().status);
