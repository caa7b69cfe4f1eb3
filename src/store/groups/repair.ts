import type { Group } from "@/types/group";
import { isPersonId } from "./ids";
import { isNameTooLong, shortenedName } from "./name";
import { countChange } from "./roster";

/**
 * A group as every phone can read it. Earlier versions let in members who are no people, and names so
 * long that nobody took the list. Null where there is nothing to mend.
 */
export function repaired(group: Group): Group | null {
  const { members, counts, name, admins, moderators } = group;
  const counted = Object.entries(counts?.people ?? {});
  const people = counted.filter(([id]) => isPersonId(id));
  const isSound = members.every(isPersonId) && people.length === counted.length;
  if (isSound && !isNameTooLong(name)) return null;
  const cleaned = {
    ...group,
    members: members.filter(isPersonId),
    admins: admins?.filter(isPersonId),
    moderators: moderators?.filter(isPersonId),
    ...(counts && { counts: { ...counts, people: Object.fromEntries(people) } }),
  };
  const next = { ...cleaned, name: shortenedName(name) };
  return { ...next, counts: countChange(cleaned, next) };
}
