/*
 * Turns the picture fields of a group into the props of `Avatar`, with the accent where the group
 * has no colour.
 */
import { isGroupIcon } from "@/store/groups/icons";
import type { ThemePalette } from "@/theme";
import type { Group } from "@/types/group";
import { Avatar } from "./Avatar";

interface GroupAvatarProps {
  t: ThemePalette;
  group: Pick<Group, "id" | "name" | "avatarColor" | "avatarImage">;
  size: number;
}

/** Its photo or icon, else a pattern of its own. */
export function GroupAvatar({ t, group, size }: GroupAvatarProps) {
  const { id, name, avatarColor, avatarImage } = group;
  // `avatarImage` holds an icon's name or a photo. An icon goes on as `name`, without photo and
  // seed.
  const icon = avatarImage && isGroupIcon(avatarImage) ? avatarImage : null;
  return (
    <Avatar
      t={t}
      size={size}
      name={icon ?? name}
      photoUri={icon ? null : avatarImage}
      color={avatarColor ?? t.accent}
      seed={icon ? null : id}
    />
  );
}
