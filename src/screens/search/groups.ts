import type { Group } from "@/types/group";

const NONE: readonly Group[] = [];

/** The groups that a search finds. There are none yet. */
export const useSearchedGroups = (): readonly Group[] => NONE;
