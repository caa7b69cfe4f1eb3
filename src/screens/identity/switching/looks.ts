import { useIdentity } from "@/store/identity";
import type { ProfileEntry } from "@/store/profiles";

const SHORT_ID_LENGTH = 8;

export const nameOf = ({ displayName, orvelId }: ProfileEntry): string =>
  displayName || orvelId.slice(0, SHORT_ID_LENGTH);

/** What a profile's picture is drawn from. Only the active one's key is known. */
export function useSeed({ isActive, orvelId }: ProfileEntry): string {
  const publicKeyB64 = useIdentity((s) => s.identity?.publicKeyB64);
  return (isActive && publicKeyB64) || orvelId;
}
