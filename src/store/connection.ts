import { create } from "zustand";

interface ConnectionState {
  /** Only the engine sets it, and whoever fails to start that. */
  online: boolean;
  setOnline(online: boolean): void;
}

export const useConnection = create<ConnectionState>()((set) => ({
  online: true,
  setOnline: (online) => set({ online }),
}));
