import path from 'node:path';
import { authorizeExistingPath } from '#main/lib/data/workspaces/authorize-path.ts';
import { type NetworkFetch, toPublicFetch } from '#main/lib/network/request-options.ts';
import { readBoundedBody } from '#main/lib/system/bounded-body.ts';
import { lookupMimeType } from '#main/lib/system/lookup-mime-type.ts';
import { toModelImage } from '#platform/agent-sdk/model/model-image.ts';
import { fetchWithinSite } from '#platform/agent-sdk/tools/web-fetch.ts';
import { assertUnmoved, openJudgedPath } from '#platform/system/judged-path.ts';
import type { HostToolCall } from '../registry/host-tool-call.ts';
import { hasRenderableGifFrame } from './gif-frames.ts';

const megabyte = 1024 * 1024;
const MAX_FILE_BYTES = 20 * megabyte;
/** Some model servers refuse larger images, such as the photographs of phones. */
const maxImageBytes = 3.75 * megabyte;
const downloadTimeoutMs = 60_000;
const mediaKinds = ['image', 'audio', 'video'] as const;

export interface PreparedMedia {
  /** The authorised path, or that of the URL. */
  source: string;
  kind: (typeof mediaKinds)[number];
  mimeType: string;
  /** A data URL. */
  url: string;
  byteLength: number;
}

type MediaType = Pick<PreparedMedia, 'kind' | 'mimeType'>;

/** Reads a media file inside one of the roots. Throws if a link is put into its path meanwhile. */
export async function prepareLocalMedia(
  file: string,
  workspaceRoots: readonly string[],
  authorize = authorizeExistingPath,
): Promise<PreparedMedia> {
  if (!path.isAbsolute(file)) throw new Error('Local media paths must be absolute');
  const source = await assertUnmoved(await authorize(file, workspaceRoots));
  const type = findMediaType(source);
  if (!type) throw new Error('This is no image, audio or video file. Read a PDF with Read');
  const handle = await openJudgedPath(source);
  try {
    const opened = await handle.stat();
    if (!opened.isFile()) throw new Error('Media path must reference a file');
    if (opened.size > MAX_FILE_BYTES) {
      throw new Error(`Media file exceeds the ${MAX_FILE_BYTES / megabyte} MB limit`);
    }
    return await prepare(await handle.readFile(), { ...type, source });
  } finally {
    await handle.close();
  }
}

async function scaleImage(bytes: Buffer): Promise<{ mimeType: string; data: string } | undefined> {
  const source = (await toModelImage(bytes))?.block.source;
  return source?.type === 'base64' ? { mimeType: source.media_type, data: source.data } : undefined;
}

interface DownloadDeps extends Pick<HostToolCall, 'admitAddress' | 'signal'> {
  fetch: NetworkFetch;
}

/** Downloads a media file, so that the model's server contacts no address that the agent has named. */
export async function prepareRemoteMedia(
  address: string,
  { admitAddress, fetch, signal }: DownloadDeps,
): Promise<PreparedMedia> {
  const url = URL.parse(address);
  if (url?.protocol !== 'https:' || url.username || url.password) {
    throw new Error('Remote media URLs must use HTTPS without embedded credentials');
  }
  await admitAddress(url.href);
  const limit = AbortSignal.any([signal, AbortSignal.timeout(downloadTimeoutMs)]);
  const response = await fetchWithinSite(toPublicFetch(fetch), url, limit);
  const [mimeType = ''] = (response.headers.get('content-type') ?? '').split(';');
  const type = toMediaType(mimeType.trim().toLowerCase()) ?? findMediaType(url.pathname);
  if (!response.ok || !type) {
    await response.body?.cancel();
    throw new Error(response.ok ? `There is no image, audio or video` : `HTTP ${response.status}`);
  }
  const bytes = await readBoundedBody(response, MAX_FILE_BYTES);
  return prepare(Buffer.from(bytes), { ...type, source: url.pathname });
}

async function prepare(
  bytes: Buffer,
  type: Pick<PreparedMedia, 'source' | 'kind' | 'mimeType'>,
): Promise<PreparedMedia> {
  if (type.mimeType === 'image/gif' && !hasRenderableGifFrame(bytes)) {
    throw new Error('The GIF holds no picture');
  }
  const isOversized = type.kind === 'image' && bytes.length > maxImageBytes;
  const { mimeType, data } = (isOversized && (await scaleImage(bytes))) || {
    mimeType: type.mimeType,
    data: bytes.toString('base64'),
  };
  const url = `data:${mimeType};base64,${data}`;
  return { ...type, mimeType, url, byteLength: Buffer.byteLength(data, 'base64') };
}

function findMediaType(file: string): MediaType | undefined {
  return toMediaType(lookupMimeType(file) ?? '');
}

function toMediaType(mimeType: string): MediaType | undefined {
  const kind = mediaKinds.find((candidate) => mimeType.startsWith(`${candidate}/`));
  return kind && { kind, mimeType };
}
