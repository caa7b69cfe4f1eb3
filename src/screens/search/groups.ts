import { useMemo } from "react";
import { useGroups } from "@/store/groups";
import type { Group } from "@/types/group";

/** The groups that a search finds: those that the user has joined. */
export function useSearchedGroups(): readonly Group[] {
  const groups = useGroups((s) => s.groups);
  return useMemo(() => groups.filter(({ pending }) => !pending), [groups]);
}
