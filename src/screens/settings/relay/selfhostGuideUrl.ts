import { SELFHOST_GUIDE_URL } from "@/config";

const LANGUAGES = ["es", "en", "it"];

/** The guide in the user's language, where there is one. */
export function selfhostGuideUrl(language?: string | null): string {
  const short = (language ?? "").slice(0, 2).toLowerCase();
  return LANGUAGES.includes(short) ? `${SELFHOST_GUIDE_URL}?lang=${short}` : SELFHOST_GUIDE_URL;
}
