import { constants } from 'node:fs';
import { open, stat } from 'node:fs/promises';
import path from 'node:path';
import { authorizeExistingPath } from '#main/lib/data/workspaces/authorize-path.ts';
import { lookupMimeType } from '#main/lib/system/lookup-mime-type.ts';
import { toModelImage } from '#platform/agent-sdk/model/model-image.ts';
import { hasRenderableGifFrame } from './gif-frames.ts';

const megabyte = 1024 * 1024;
const MAX_FILE_BYTES = 20 * megabyte;
/** Some model servers refuse larger images, such as the photographs of phones. */
const maxImageBytes = 3.75 * megabyte;
const mediaKinds = ['image', 'audio', 'video'] as const;

export interface PreparedMedia {
  /** The authorised path, or the URL. */
  source: string;
  kind: (typeof mediaKinds)[number];
  mimeType: string;
  /** A data URL for a local file. */
  url: string;
  /** Zero for remote media. */
  byteLength: number;
}

/** Reads a media file inside one of the roots. Throws if the path is swapped while it is being checked. */
export async function prepareLocalMedia(
  file: string,
  workspaceRoots: readonly string[],
  authorize = authorizeExistingPath,
): Promise<PreparedMedia> {
  if (!path.isAbsolute(file)) throw new Error('Local media paths must be absolute');
  const source = await authorize(file, workspaceRoots);
  const type = findMediaType(source);
  if (!type) throw new Error('This is no image, audio or video file. Read a PDF with Read');
  // Opening a named pipe would otherwise wait for ever.
  const handle = await open(source, constants.O_RDONLY | constants.O_NONBLOCK);
  try {
    const opened = await handle.stat();
    const named = await stat(await authorize(file, workspaceRoots));
    if (opened.dev !== named.dev || opened.ino !== named.ino) {
      throw new Error('Media path changed while it was being validated');
    }
    if (!opened.isFile()) throw new Error('Media path must reference a file');
    if (opened.size > MAX_FILE_BYTES) {
      throw new Error(`Media file exceeds the ${MAX_FILE_BYTES / megabyte} MB limit`);
    }
    const bytes = await handle.readFile();
    if (type.mimeType === 'image/gif' && !hasRenderableGifFrame(bytes)) {
      throw new Error('The GIF holds no picture');
    }
    const isOversized = type.kind === 'image' && bytes.length > maxImageBytes;
    const { mimeType, data } = (isOversized && (await scaleImage(bytes))) || {
      mimeType: type.mimeType,
      data: bytes.toString('base64'),
    };
    const url = `data:${mimeType};base64,${data}`;
    return { ...type, source, mimeType, url, byteLength: Buffer.byteLength(data, 'base64') };
  } finally {
    await handle.close();
  }
}

async function scaleImage(bytes: Buffer): Promise<{ mimeType: string; data: string } | undefined> {
  const source = (await toModelImage(bytes))?.block.source;
  return source?.type === 'base64' ? { mimeType: source.media_type, data: source.data } : undefined;
}

/** The model's server fetches the URL. An address without a known extension counts as an image. */
export function prepareRemoteMedia(address: string): PreparedMedia {
  const url = URL.parse(address);
  if (url?.protocol !== 'https:' || url.username || url.password) {
    throw new Error('Remote media URLs must use HTTPS without embedded credentials');
  }
  const type = findMediaType(url.pathname) ?? { kind: 'image', mimeType: 'image/*' };
  if (type.kind === 'audio') {
    throw new Error('Remote audio URLs are not supported; use a local workspace file');
  }
  return { source: address, ...type, url: url.href, byteLength: 0 };
}

function findMediaType(file: string): Pick<PreparedMedia, 'kind' | 'mimeType'> | undefined {
  const mimeType = lookupMimeType(file) ?? '';
  const kind = mediaKinds.find((candidate) => mimeType.startsWith(`${candidate}/`));
  return kind && { kind, mimeType };
}
