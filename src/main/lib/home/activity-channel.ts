import * as z from 'zod';
import { readBoundedBody } from '#main/lib/system/bounded-body.ts';
import { hasErrorCode } from '#shared/errors.ts';

// The path of a channel is "…/<activity>/channels/<name>", and each version lies in "…/<activity>/<version>/".

const ACTIVITY_CHANNEL_FETCH_TIMEOUT_MS = 10_000;
const ACTIVITY_ENTRY_MAX_BYTES = 1024 * 1024;

export type ChannelFetch = (url: string, init: RequestInit) => Promise<Response>;

export const channelPointerSchema = z.object({
  entry: z.url(),
  version: z.string().optional(),
  manifestUrl: z.url().optional(),
});

export type ChannelPointer = z.infer<typeof channelPointerSchema>;

export const assetManifestSchema = z.object({
  activityId: z.string(),
  version: z.string(),
  entry: z.string(),
  sha256: z.string(),
});

export type AssetManifest = z.infer<typeof assetManifestSchema>;

/** Throws `code` unless the asset lies in the activity's folder on the host of the channel. */
export function assertChannelAssetUrlInScope(
  activityId: string,
  channelUrl: string,
  assetUrl: string,
  code: string,
): void {
  const { channel, asset, folder } = parseUrls(channelUrl, assetUrl);
  if (folder.split('/').findLast(Boolean) !== activityId) {
    throw new Error('channel-url-activity-mismatch');
  }
  if (asset.origin !== channel.origin || !asset.pathname.startsWith(`${folder}/`)) {
    throw new Error(code);
  }
}

/** Throws `code` unless the asset is that file of the version. */
export function assertChannelPointerVersionUrl(
  channelUrl: string,
  assetUrl: string,
  version: string,
  fileName: string,
  code: string,
): void {
  if (/[/\\]/.test(version) || version === '.' || version === '..') {
    throw new Error('channel-version-path-invalid');
  }
  const { asset, folder } = parseUrls(channelUrl, assetUrl);
  if (asset.pathname !== `${folder}/${version}/${fileName}`) throw new Error(code);
}

function parseUrls(channelUrl: string, assetUrl: string) {
  const [channel, asset] = [new URL(channelUrl), new URL(assetUrl)];
  const end = channel.pathname.lastIndexOf('/channels/');
  if (end < 0) throw new Error('channel-url-path-invalid');
  return { channel, asset, folder: channel.pathname.slice(0, end) };
}

/** Downloads a JSON document. The errors begin with the label. */
export async function fetchJsonUrl(
  url: string,
  label: string,
  maxBytes: number,
  fetch: ChannelFetch,
): Promise<unknown> {
  const codes = { http: `${label}-http`, tooLarge: `${label}-body-too-large` };
  const text = new TextDecoder().decode(await fetchBytes(url, codes, maxBytes, fetch));
  try {
    return JSON.parse(text);
  } catch (cause) {
    throw new Error(`${label}-json-invalid`, { cause });
  }
}

export function fetchEntryBytes(url: string, fetch: ChannelFetch): Promise<Uint8Array> {
  const codes = { http: 'channel-entry-http', tooLarge: 'channel-entry-too-large' };
  return fetchBytes(url, codes, ACTIVITY_ENTRY_MAX_BYTES, fetch);
}

async function fetchBytes(
  url: string,
  codes: { http: string; tooLarge: string },
  maxBytes: number,
  fetch: ChannelFetch,
): Promise<Uint8Array> {
  const response = await fetch(url, {
    cache: 'no-store',
    credentials: 'omit',
    // A redirect could lead out of the activity's folder.
    redirect: 'error',
    signal: AbortSignal.timeout(ACTIVITY_CHANNEL_FETCH_TIMEOUT_MS),
  });
  const declaredBytes = Number(response.headers.get('content-length') ?? 0);
  if (!response.ok || declaredBytes > maxBytes) {
    await response.body?.cancel();
    throw new Error(response.ok ? codes.tooLarge : `${codes.http}-${response.status}`);
  }
  try {
    return await readBoundedBody(response, maxBytes);
  } catch (cause) {
    throw hasErrorCode(cause, 'BODY_TOO_LARGE') ? new Error(codes.tooLarge, { cause }) : cause;
  }
}
