import { LANGUAGES } from "@/i18n/languages";

export interface ParsedLocation {
  precision: string;
  duration: string;
  address: string;
  latitude: number | null;
  longitude: number | null;
}

/** Longer ones are texts that happen to begin with a pin. */
const MAX_LENGTH = 2_000;
const COORDINATES = /^lat:\s*([-.\d]+)\s*,\s*lon:\s*([-.\d]+)\s*\)$/i;

/**
 * Reads "📍 label (precision, for duration): address (Lat: 1, Lon: 2)"; null for any other text. Each
 * part ends at the first mark that can end it, so one look at the text is enough.
 */
export function parseLocationMessage(text: string): ParsedLocation | null {
  if (!text.startsWith("📍") || text.length > MAX_LENGTH) return null;
  const open = text.indexOf("(");
  const comma = text.indexOf(",", open);
  const close = text.indexOf(")", comma);
  if (open < 0 || comma < 0 || close < 0) return null;
  const precision = text.slice(open + 1, comma).trim();
  const duration = text.slice(comma + 1, close).trim();
  const rest = text.slice(close + 1).trimStart();
  if (!precision || !duration || !rest.startsWith(":")) return null;

  const place = rest.slice(1).trim();
  const last = place.lastIndexOf("(");
  const coordinates = last > 0 ? COORDINATES.exec(place.slice(last + 1).trimStart()) : null;
  const address = (coordinates ? place.slice(0, last) : place).trim();
  if (!address || /[\n\r\u2028\u2029]/.test(address)) return null;
  const words = duration.split(/\s+/);
  return {
    precision,
    duration: words.length > 1 ? words.slice(1).join(" ") : duration,
    address,
    latitude: coordinates ? Number.parseFloat(coordinates[1] ?? "") : null,
    longitude: coordinates ? Number.parseFloat(coordinates[2] ?? "") : null,
  };
}

/** Its sender's phone had no position, and says so in its own language. */
export const isSimulated = ({ address }: ParsedLocation): boolean =>
  Object.values(LANGUAGES).some(({ texts }) => address.includes(texts.location.simulated));
