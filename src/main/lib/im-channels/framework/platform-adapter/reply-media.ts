import { realpath, stat } from 'node:fs/promises';
import path from 'node:path';
import { sha256OfFile } from '#main/lib/system/digest.ts';
import type { ChannelMediaType } from '#shared/im-channels/channels.ts';
import type { Artifact } from '#shared/messages/assistant-parts.ts';
import type { ChannelMessageCapabilities } from '../plugins/channel-plugin.ts';
import type { MediaPresentationItem } from '../plugins/reply-records.ts';

/** The formats that chat apps can show or play. */
const playableTypes: Readonly<Record<string, ChannelMediaType>> = {
  '.png': 'image',
  '.jpg': 'image',
  '.jpeg': 'image',
  '.gif': 'image',
  '.webp': 'image',
  '.mp4': 'video',
  '.mov': 'video',
  '.webm': 'video',
  '.mp3': 'audio',
  '.m4a': 'audio',
  '.wav': 'audio',
  '.ogg': 'audio',
  '.amr': 'audio',
};

/** Returns how a file is sent. An SVG or a drawing would arrive as a broken picture, so it is sent as a file. */
export function mediaTypeOf(file: string): ChannelMediaType {
  return playableTypes[path.extname(file).toLowerCase()] ?? 'file';
}

/** Returns undefined for an artifact that has neither a file nor an address. */
export function toMediaItem(artifact: Artifact): MediaPresentationItem | undefined {
  const { artifactId: id, path: file, url, fileName, mimeType } = artifact;
  if (file) {
    const source = { kind: 'local-file', path: file } as const;
    return { id, mediaType: mediaTypeOf(file), source, fileName, mimeType };
  }
  if (!url) return undefined;
  return { id, mediaType: artifact.mediaType, source: { kind: 'remote', url }, fileName, mimeType };
}

/** Adds the item, or puts it in the place of one with the same id or source. */
export function upsertMediaItem(
  items: readonly MediaPresentationItem[],
  item: MediaPresentationItem,
): MediaPresentationItem[] {
  const index = items.findIndex((other) => isSame(other, item));
  return index === -1 ? [...items, item] : items.with(index, item);
}

export function removeMediaItem(
  items: readonly MediaPresentationItem[],
  item: MediaPresentationItem,
): MediaPresentationItem[] {
  return items.filter((other) => !isSame(other, item));
}

function isSame(one: MediaPresentationItem, other: MediaPresentationItem): boolean {
  return one.id === other.id || sourceKey(one) === sourceKey(other);
}

/** Returns the items that the platform can take. */
export function resolveDeliverableMedia(
  items: readonly MediaPresentationItem[],
  { content, limits }: Pick<ChannelMessageCapabilities, 'content' | 'limits'>,
): MediaPresentationItem[] {
  const supported = items.filter(({ mediaType }) => content.media.includes(mediaType));
  return supported.slice(0, Math.max(limits.maxMediaCount ?? Infinity, 0));
}

/**
 * Identifies a local file by its real path and content. Returns undefined for other sources, for a file that cannot
 * be read, and for one that is not among the allowed ones.
 */
export async function fileIdentity(
  { source }: Pick<MediaPresentationItem, 'source'>,
  allowedRealPaths?: ReadonlySet<string>,
): Promise<{ realPath: string; key: string } | undefined> {
  if (source.kind !== 'local-file') return undefined;
  try {
    const realPath = await realpath(source.path);
    if (allowedRealPaths && !allowedRealPaths.has(realPath)) return undefined;
    if (!(await stat(realPath)).isFile()) return undefined;
    return { realPath, key: JSON.stringify([realPath, await sha256OfFile(realPath)]) };
  } catch {
    return undefined;
  }
}

function sourceKey({ source }: MediaPresentationItem): string {
  return source.kind === 'local-file' ? `file:${source.path}` : source.url;
}
