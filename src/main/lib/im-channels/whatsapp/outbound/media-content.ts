import path from 'node:path';
import { lookup } from 'mime-types';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { readDeliverableFile } from '../../framework/media/deliverable-files.ts';
import type { MediaPresentationItem } from '../../framework/plugins/reply-records.ts';

interface OutboundMedia {
  bytes: Buffer;
  mimeType: string;
  fileName: string;
}

/** Returns undefined if the file cannot be read. */
export async function readOutboundMedia(
  file: string,
  log: CategoryLogger,
): Promise<OutboundMedia | undefined> {
  try {
    return {
      bytes: await readDeliverableFile(file),
      mimeType: lookup(path.extname(file).toLowerCase()) || 'application/octet-stream',
      fileName: baseName(file),
    };
  } catch (error) {
    log.warn('Cannot read outbound media', { error: errorMessage(error) });
    return undefined;
  }
}

/** Returns the content of a message with this file. An audio file becomes a voice message. */
export function buildMediaContent(
  { mediaType, ...item }: Pick<MediaPresentationItem, 'mediaType' | 'mimeType' | 'fileName'>,
  { bytes, ...file }: OutboundMedia,
): Record<string, unknown> {
  const mimetype = item.mimeType || file.mimeType;
  switch (mediaType) {
    case 'image':
      return { image: bytes, mimetype };
    case 'video':
      return { video: bytes, mimetype };
    case 'audio':
      return { audio: bytes, mimetype, ptt: true };
    case 'file':
      return { document: bytes, mimetype, fileName: item.fileName || file.fileName };
  }
}

/** Paths can come from another system, so both separators count. */
export function baseName(file: string): string {
  return path.win32.basename(file) || 'file';
}
