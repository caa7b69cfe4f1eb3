import { create } from "zustand";
import { randomUuid } from "@/crypto/uuid";
import { isNumber, isRecord, isText } from "@/utils/json";
import { deviceList } from "./deviceList";
import { useMessages } from "./messages";

/** Contacts that get one text, each in a chat of its own. */
export interface DistributionList {
  id: string;
  name: string;
  /** Orvel IDs. */
  members: readonly string[];
  createdAt: number;
}

interface Distribution {
  lists: readonly DistributionList[];
  /** False after a failed read too: there may be lists. */
  hydrated: boolean;
  hydrate(): Promise<void>;
  create(name: string, members: readonly string[]): Promise<void>;
  remove(id: string): Promise<void>;
  update(id: string, fields: Partial<Omit<DistributionList, "id">>): Promise<void>;
}

const isList = (value: unknown): value is DistributionList =>
  isRecord(value) &&
  isText(value.id) &&
  isText(value.name) &&
  isNumber(value.createdAt) &&
  Array.isArray(value.members) &&
  value.members.every(isText);

const stored = deviceList("orvel.distribution.v1", isList);
const NOT_LOADED = { lists: [], hydrated: false };

/** The actions fail when the secure store does. What is shown is stored. */
export const useDistribution = create<Distribution>()((set, get) => {
  const change = async (
    next: (lists: readonly DistributionList[]) => readonly DistributionList[],
  ): Promise<void> => set({ lists: await stored.change(next), hydrated: true });

  return {
    ...NOT_LOADED,

    hydrate: async () => {
      if (get().hydrated) return;
      const lists = await stored.read();
      if (!get().hydrated) set({ lists, hydrated: true }); // else a change was faster
    },

    create: (name, members) => {
      const list = { id: randomUuid(), name, members, createdAt: Date.now() };
      return change((lists) => [...lists, list]);
    },

    remove: async (id) => {
      await change((lists) => lists.filter((list) => list.id !== id));
      const { clearChat } = useMessages.getState(); // it has a draft at most
      await clearChat(id, { keepsTimer: false }).catch(() => {});
    },

    update: (id, fields) =>
      change((lists) => lists.map((list) => (list.id === id ? { ...list, ...fields } : list))),
  };
});

/** They are read again when somebody looks at them. */
export const forgetDistribution = (): void => useDistribution.setState(NOT_LOADED);
