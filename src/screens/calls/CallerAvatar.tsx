import { Avatar } from "@/components/Avatar";
import { VAULT_DARK as t } from "@/theme";
import type { Caller } from "./caller";

/** Also of somebody who was deleted meanwhile. */
export const CallerAvatar = ({ caller, size }: { caller: Caller; size: number }) => (
  <Avatar
    t={t}
    size={size}
    name={caller.name}
    color={caller.contact?.color}
    photoUri={caller.photoUri}
    seed={caller.seed}
  />
);
