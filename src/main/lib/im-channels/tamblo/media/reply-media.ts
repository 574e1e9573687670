import path from 'node:path';
import { t } from '#main/lib/desktop/language.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { detachLocalFiles } from '../../framework/platform-adapter/local-references.ts';
import type { TambloChannelConfig } from '../channel-config.ts';
import type { ConversationMedia } from './conversation-media.ts';
import { processLocalImages } from './local-images.ts';
import { extractAudioMarkers, extractFileMarkers, extractVideoMarkers } from './reply-markers.ts';

const references = ['file://', '[VIDEO:', '[AUDIO:', '[FILE:'];
/** A path starts only once in a row of its characters, because a long row would stall the process otherwise. */
const mediaPath =
  /(?<![\p{L}\p{N}_./-])\/[\p{L}\p{N}_./-]+\.(?:png|jpe?g|gif|webp|mp4|avi|mov|mp3|wav|ogg)/iu;

/**
 * Sends the files that an answer names, and returns the answer with uploaded images and without markers. Lines at the
 * end name the files that could not be sent.
 */
export async function postProcessReplyContent(
  text: string,
  config: TambloChannelConfig,
  media: ConversationMedia,
  log: CategoryLogger,
): Promise<string> {
  if (config.enableMediaUpload === false || !namesLocalFiles(text)) return text;
  const upload = async (file: string, isBarePath: boolean) =>
    isBarePath && !(await media.isDeliverable(file)) ? undefined : media.upload(file, 'image');
  const withImages = await processLocalImages(text, upload, log);
  const failed = media.failedFiles;

  const withoutVideos = await processVideoMarkers(withImages, media, log);
  const audio = extractAudioMarkers(withoutVideos, log);
  const files = extractFileMarkers(audio.cleanedContent, log);
  const markers = [
    ...audio.found.map((marker) => ({ type: 'audio' as const, ...marker })),
    ...files.fileInfos.map((marker) => ({ type: 'file' as const, ...marker })),
  ];
  for (const { type, path: file, fileName } of markers) {
    if ((await media.send(type, file, fileName)) !== 'sent') failed.push(fileName);
  }
  const notices = failed.map((name) => t('channels.media.notSent', { name }));
  return appendLines(files.cleanedContent, notices);
}

const videoNotices = {
  sent: 'channels.media.videoSent',
  refused: 'channels.media.videoUploadFailed',
  failed: 'channels.media.videoError',
} as const;

/** Sends the videos that an answer names, and adds a line about each. */
export async function processVideoMarkers(
  text: string,
  media: ConversationMedia,
  log: CategoryLogger,
): Promise<string> {
  const { cleanedContent, found } = extractVideoMarkers(text, log);
  if (found.length > 0) log.debug('Processing video markers', { count: found.length });
  const notices: string[] = [];
  for (const { path: file } of found) {
    const result = await media.send('video', file);
    notices.push(t(videoNotices[result], { name: path.basename(file) }));
  }
  return appendLines(cleanedContent, notices);
}

function namesLocalFiles(text: string): boolean {
  return (
    references.some((reference) => text.includes(reference)) ||
    mediaPath.test(text) ||
    detachLocalFiles(text).images.length > 0
  );
}

function appendLines(text: string, lines: readonly string[]): string {
  return [text, lines.join('\n')].filter(Boolean).join('\n\n');
}
