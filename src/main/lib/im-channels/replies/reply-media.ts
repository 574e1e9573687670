import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { realpath, stat } from 'node:fs/promises';
import { pipeline } from 'node:stream/promises';
import type { Artifact } from '#shared/messages/assistant-parts.ts';
import type { ChannelMessageCapabilities } from '../framework/plugins/channel-plugin.ts';
import type { MediaPresentationItem } from './reply-records.ts';

/** Returns undefined for an artifact that has neither a file nor an address. */
export function toMediaItem(artifact: Artifact): MediaPresentationItem | undefined {
  const { artifactId: id, mediaType, path, url, fileName, mimeType } = artifact;
  if (path) return { id, mediaType, source: { kind: 'local-file', path }, fileName, mimeType };
  if (url) return { id, mediaType, source: { kind: 'remote', url }, fileName, mimeType };
  return undefined;
}

/** Adds the item, or puts it in the place of one with the same id or source. */
export function upsertMediaItem(
  items: readonly MediaPresentationItem[],
  item: MediaPresentationItem,
): MediaPresentationItem[] {
  const isSame = (other: MediaPresentationItem): boolean =>
    other.id === item.id || sourceKey(other) === sourceKey(item);
  const index = items.findIndex(isSame);
  return index === -1 ? [...items, item] : items.with(index, item);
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
    const digest = createHash('sha256');
    await pipeline(createReadStream(realPath), digest);
    return { realPath, key: JSON.stringify([realPath, digest.digest('hex')]) };
  } catch {
    return undefined;
  }
}

function sourceKey({ source }: MediaPresentationItem): string {
  return source.kind === 'local-file' ? `file:${source.path}` : source.url;
}
