/*
 * Builds the directory's addresses and sends its requests. Each call that reads or changes
 * something picks a method, an address and perhaps a body, and hands them to `request`, which
 * gives the parsed answer or throws an `ApiError`. `channelAvatarUrl` only gives an address, for a
 * download made elsewhere.
 */
import { publicRelayBaseUrl } from "@/net/homeRelay";
import { withoutTrailingSlash } from "@/net/relay";
import { relayFetch } from "@/net/relayFetch";
import { parseRecord } from "@/utils/json";
import { ApiError } from "./identityDirectory";

/** The home relay's directory of public channels. What it answers is anybody's. */

interface ChannelRegistration {
  signedManifestBlob: string;
  deliveryTokenHashB64: string;
  /** By its name. */
  channelType: string;
  /** JSON. */
  contentKeyEnvelope: string;
}

const LIMIT_MS = 10_000;

const urlOf = (path = ""): string =>
  `${withoutTrailingSlash(publicRelayBaseUrl())}/public-channels${path}`;

/**
 * The id is encoded so that it stays one segment of the path: "a/b=" becomes "a%2Fb%3D".
 */
const channelUrl = (channelId: string, part: "manifest" | "avatar"): string =>
  urlOf(`/${encodeURIComponent(channelId)}/${part}`);

async function request<Answer>(method: string, url: string, body?: object): Promise<Answer> {
  const response = await relayFetch(url, {
    method,
    headers: { "content-type": "application/json" },
    ...(body && { body: JSON.stringify(body) }),
    signal: AbortSignal.timeout(LIMIT_MS),
  });
  // The cast checks nothing at run time. That is why the answers' types have `unknown` fields and
  // allow null: callers must check what they read.
  if (response.ok) return (await response.json()) as Answer;
  // The relay's own `error` comes first; a body that isn't a JSON record leaves the status text.
  const { error } = parseRecord(await response.text()) ?? {};
  throw new ApiError(response.status, String(error ?? response.statusText));
}

export const listPublicChannels = () => request<{ channels?: unknown } | null>("GET", urlOf());

export const registerPublicChannel = (registration: ChannelRegistration) =>
  request<unknown>("POST", urlOf(), registration);

export const getPublicChannelManifest = (channelId: string) =>
  request<{ signed_manifest_blob?: unknown } | null>("GET", channelUrl(channelId, "manifest"));

export const updatePublicChannelManifest = (channelId: string, signedManifestBlob: string) =>
  request<unknown>("PUT", channelUrl(channelId, "manifest"), { signedManifestBlob });

export const setChannelAvatar = (channelId: string, blobId: string, sigB64: string) =>
  request<unknown>("POST", channelUrl(channelId, "avatar"), { blobId, sigB64 });

export const deleteChannelAvatar = (channelId: string, sigB64: string) =>
  request<unknown>("DELETE", channelUrl(channelId, "avatar"), { sigB64 });

export const channelAvatarUrl = (channelId: string): string => channelUrl(channelId, "avatar");
