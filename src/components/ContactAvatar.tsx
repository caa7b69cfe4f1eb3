import type { ThemePalette } from "@/theme";
import type { Contact } from "@/types/contact";
import { Avatar } from "./Avatar";

interface ContactAvatarProps {
  t: ThemePalette;
  contact: Pick<Contact, "orvelId" | "publicKeyB64" | "name" | "color" | "avatarImage">;
  size: number;
}

/** The photo that they show, else the pattern of their key. */
export const ContactAvatar = ({ t, contact, size }: ContactAvatarProps) => (
  <Avatar
    t={t}
    size={size}
    name={contact.name}
    color={contact.color}
    photoUri={contact.avatarImage}
    seed={contact.publicKeyB64 || contact.orvelId}
  />
);
