import path from 'node:path';
import { detachLocalFiles } from '../framework/platform-adapter/local-references.ts';
import type {
  ChannelMessageCapabilities,
  ChannelPluginDefinition,
} from '../framework/plugins/channel-plugin.ts';
import {
  fileIdentity,
  mediaTypeOf,
  resolveDeliverableMedia,
  upsertMediaItem,
} from '../framework/platform-adapter/reply-media.ts';
import type { DeliveryOutcome, MediaPresentationItem } from '../framework/plugins/reply-records.ts';
import type { ReplyWatch } from './reply-watch.ts';

interface AnswerMedia {
  items: MediaPresentationItem[];
  /** The addresses of what is not on this computer. */
  links: string[];
  /** The names of the files that must not leave the computer. */
  refused: string[];
  /** How many items the platform cannot take. */
  dropped: number;
}

/** Returns the real path of a file that may be sent. Throws for any other file. */
export type AssertDeliverableFile = (
  file: string,
  conversation: { subChatId: string; channelId: string },
) => Promise<string>;

/** Returns the text without its images on this computer, which follow it as files. */
export function takeImages(
  watch: ReplyWatch,
  markdown: string,
  { embedsLocalImages }: Pick<ChannelPluginDefinition['message'], 'embedsLocalImages'>,
): string {
  if (embedsLocalImages) return markdown;
  const { text, images } = detachLocalFiles(markdown);
  for (const file of images) {
    const source = { kind: 'local-file', path: file } as const;
    const image = { id: file, mediaType: mediaTypeOf(file), source };
    watch.pendingMedia = upsertMediaItem(watch.pendingMedia, image);
  }
  return text.trim();
}

/** Selects the files that go out with an answer, each once. */
export async function prepareAnswerMedia(
  { pendingMedia, sentFiles, subChatId, channelId }: ReplyWatch,
  capabilities: ChannelMessageCapabilities,
  assertDeliverableFile: AssertDeliverableFile,
): Promise<AnswerMedia> {
  const allowed = new Set<string>();
  const links: string[] = [];
  const refused: string[] = [];
  const distinct = new Map<string, MediaPresentationItem>();
  for (const item of pendingMedia) {
    if (item.source.kind === 'remote') {
      links.push(item.source.url);
      continue;
    }
    const file = item.source.path;
    if (sentFiles.has(file)) continue;
    const fileName = item.fileName ?? path.basename(file);
    try {
      const real = await assertDeliverableFile(file, { subChatId, channelId });
      if (sentFiles.has(real)) continue;
      const source = { kind: 'local-file', path: real } as const;
      const identity = await fileIdentity({ source }, allowed.add(real));
      if (identity) distinct.set(identity.key, { ...item, fileName, source });
      else refused.push(fileName);
    } catch {
      refused.push(fileName);
    }
  }
  const items = resolveDeliverableMedia([...distinct.values()], capabilities);
  return { items, links, refused, dropped: distinct.size - items.length };
}

/** Names the files that did not arrive, as far as the platform tells. Its parts have the id or the place of a file. */
export function listFailedFiles(
  { status, parts = [] }: DeliveryOutcome,
  items: readonly MediaPresentationItem[],
): string[] {
  if (status !== 'failed' && status !== 'partial_failed') return [];
  const failedParts = parts.filter((part) => part.error).map(({ partId }) => partId);
  const failed = items.filter(
    ({ id }, index) =>
      failedParts.includes(`media-${id}`) || failedParts.includes(`media-${index + 1}`),
  );
  const listed = failed.length === 0 && status === 'failed' ? items : failed;
  return listed.map(({ fileName, id }) => fileName ?? id);
}
