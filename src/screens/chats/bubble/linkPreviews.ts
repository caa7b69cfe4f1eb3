import { publicRelayBaseUrl } from "@/net/homeRelay";
import { isSecureUrl } from "@/net/relay";
import { relayFetch } from "@/net/relayFetch";
import { isRecord, isText } from "@/utils/json";
import { sharedWork } from "@/utils/sharedWork";

export interface LinkPreviewData {
  title?: string;
  description?: string;
  image?: string;
}

/** More can't be read at a glance, and would only hold up the chat. */
const MAX_TEXT_LENGTH = 500;

/** Until the app ends. Null: there is nothing to show, and nobody asks again. */
const previews = new Map<string, LinkPreviewData | null>();

const shareRequest = sharedWork<LinkPreviewData | null>();

/** Undefined: not known yet. */
export const linkPreviewOf = (url: string): LinkPreviewData | null | undefined => previews.get(url);

const textOf = (value: unknown): string | undefined =>
  isText(value) && value !== "" ? value.slice(0, MAX_TEXT_LENGTH) : undefined;

function parsePreview(value: unknown): LinkPreviewData | null {
  if (!isRecord(value)) return null;
  const title = textOf(value.title);
  const description = textOf(value.description);
  if (!title && !description) return null;
  const image = isText(value.image) && isSecureUrl(value.image) ? value.image : undefined;
  return { title, description, image };
}

/** Asks the home relay, which is told the page but not what stands behind its "#". */
async function request(url: string): Promise<LinkPreviewData | null> {
  const page = encodeURIComponent(url.split("#")[0] ?? "");
  const answer = await relayFetch(`${publicRelayBaseUrl()}/proxy/linkpreview?url=${page}`);
  return answer.ok ? parsePreview(await answer.json()) : null;
}

/** However long it takes: whoever has gone on meanwhile finds it on the way back. */
export const fetchLinkPreview = (url: string): Promise<LinkPreviewData | null> =>
  shareRequest(url, async () => {
    const preview = await request(url).catch(() => null);
    previews.set(url, preview);
    return preview;
  });
