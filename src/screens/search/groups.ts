import { useGroups } from "@/store/groups";
import type { Group } from "@/types/group";

/** The groups that a search finds: those that the user has joined. */
export const useSearchedGroups = (): readonly Group[] => useGroups((s) => s.groups);
