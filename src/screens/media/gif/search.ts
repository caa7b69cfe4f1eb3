/*
 * Searches for GIFs through the relay and turns its JSON answer into results for a grid.
 * searchGifs fetches under a time limit, and parseGif checks each entry and drops the unusable
 * ones, so that a bad one doesn't spoil the rest. A relay without the service throws an error of
 * its own, which callers can tell from other failures.
 */
import { publicRelayBaseUrl } from "@/net/homeRelay";
import { isSecureUrl } from "@/net/relay";
import { awaitTorFor, relayFetch } from "@/net/relayFetch";
import { withTimeLimit } from "@/platform/time/timeLimit";
import { isNumber, isRecord, isText } from "@/utils/json";

export interface GifResult {
  id: string;
  /** Of the GIF to send. */
  url: string;
  /** Of the small one in the grid. */
  previewUrl: string;
  width: number;
  height: number;
}

/** The relay offers no GIFs. */
export class NoGifServiceError extends Error {}

const LIMIT_MS = 8_000;
const DEFAULT_SIZE = 200;
/** More than anybody scrolls through. */
const MAX_RESULTS = 100;

interface Format {
  url: string;
  width: number;
  height: number;
}

function formatOf(value: unknown): Format | null {
  if (!isRecord(value)) return null;
  const [width, height] = Array.isArray(value.dims) ? value.dims : [];
  // Each side falls back for itself: [90, 0] gives 90 by 200.
  const size = (side: unknown) => (isNumber(side) && side > 0 ? side : DEFAULT_SIZE);
  // A format whose url isn't text still counts as present, so parseGif doesn't go on to the next
  // one.
  return { url: isText(value.url) ? value.url : "", width: size(width), height: size(height) };
}

/** Null without a GIF that may be fetched. */
export function parseGif(value: unknown): GifResult | null {
  if (!isRecord(value) || !isRecord(value.media_formats)) return null;
  const { nanogif, tinygif, gif } = value.media_formats;
  const main = formatOf(tinygif) ?? formatOf(gif);
  const preview = formatOf(nanogif) ?? formatOf(tinygif);
  const url = main?.url ?? "";
  const previewUrl = preview?.url || url;
  if (!isSecureUrl(url) || !isSecureUrl(previewUrl)) return null;
  // The size is the preview's, not that of the GIF to send.
  const { width, height } = preview ?? { width: DEFAULT_SIZE, height: DEFAULT_SIZE };
  return { id: String(value.id), url, previewUrl, width, height };
}

/** By way of the home relay, which asks in its own name. */
export async function searchGifs(query: string): Promise<GifResult[]> {
  const words = query.trim() ? `?q=${encodeURIComponent(query)}` : "";
  const url = `${publicRelayBaseUrl()}/proxy/gif${words}`;
  // Outside the time limit, so this wait takes nothing from the 8 seconds.
  await awaitTorFor(url);
  return withTimeLimit(LIMIT_MS, "no answer", async () => {
    const answer = await relayFetch(url);
    // Has to come before the general check, which would catch a 503 as well.
    if (answer.status === 503) throw new NoGifServiceError();
    if (!answer.ok) throw new Error(`HTTP ${answer.status}`);
    const body: unknown = await answer.json();
    const results = isRecord(body) && Array.isArray(body.results) ? body.results : [];
    // Cut before parsing: entries dropped here aren't replaced by later ones.
    return results.slice(0, MAX_RESULTS).flatMap((one) => parseGif(one) ?? []);
  });
}
