import { createReadStream } from 'node:fs';
import { access, constants, stat } from 'node:fs/promises';
import path from 'node:path';
import { buffer } from 'node:stream/consumers';
import { lookup } from 'mime-types';
import { t } from '#main/lib/desktop/language.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import { readBitmapFormat } from '#shared/files/image-type.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { UserMessagePart } from '#shared/messages/parts.ts';
import type { InboundMedia } from '../plugins/inbound-message.ts';

/** The number of bytes at the beginning of a picture that tell its type. */
const signatureLength = 12;

/** A file that has passed its check and can be attached to a message. */
export interface InboundAttachment {
  isImage: boolean;
  source: string;
  name: string;
  mediaType?: string;
  size: number;
}

/** Says in the user's language why a message could not be accepted. Its text can be sent to the sender. */
export class InboundAttachmentError extends CodedError {
  constructor(message: string, options: { cause?: unknown } = {}) {
    super('CHANNEL_ATTACHMENT_REFUSED', { message, ...options });
  }
}

interface Uploads {
  copyToUploads(chatId: string, upload: { name: string; source: string }): Promise<string>;
}

/** Checks a downloaded file before anything is stored. Throws an `InboundAttachmentError` if it cannot be used. */
export async function readInboundAttachment(
  media: InboundMedia,
  log: CategoryLogger,
): Promise<InboundAttachment> {
  const isImage = media.type === 'image';
  try {
    return isImage
      ? await readInboundImageAttachment(media, log)
      : await requireInboundFileAttachment(media);
  } catch (error) {
    const fields = { file: path.basename(media.path), error: errorMessage(error) };
    if (isImage) {
      log.warn('Failed to read inbound image attachment', fields);
      throw new InboundAttachmentError(t('channels.inbound.imageUnavailable'), { cause: error });
    }
    log.warn('Failed to validate inbound file attachment', fields);
    throw new InboundAttachmentError(t('channels.inbound.fileUnavailable'), { cause: error });
  }
}

/** Reads the type of an image from its content, because platforms often declare a wrong one. */
export async function readInboundImageAttachment(
  media: Omit<InboundMedia, 'type'>,
  log: CategoryLogger,
): Promise<InboundAttachment> {
  const image = await requireInboundFileAttachment(media);
  const { source, name, mediaType: declared } = image;
  const start = await buffer(createReadStream(source, { end: signatureLength - 1 }));
  const detected = readBitmapFormat(start)?.mediaType;
  if (detected && declared && detected !== declared) {
    const fields = { file: path.basename(source), declared, detected };
    log.warn('Image MIME corrected from file signature', fields);
  }
  const mediaType = detected ?? declared ?? (lookup(name) || undefined);
  return { ...image, isImage: true, mediaType };
}

export async function requireInboundFileAttachment(
  media: Omit<InboundMedia, 'type'>,
): Promise<InboundAttachment> {
  const source = media.path.trim();
  if (!source) throw new Error('The file has no path');
  const stats = await stat(source);
  if (!stats.isFile() || stats.size === 0) throw new Error('The file is empty or not a file');
  await access(source, constants.R_OK);
  const name = media.fileName || path.basename(source);
  const mediaType = normalizeMediaType(media.mimeType);
  return { isImage: false, source, name, mediaType, size: stats.size };
}

/**
 * Copies the file to the chat's uploads, where the agent may read it and where it stays as long as the chat, and
 * returns the message part for it.
 */
export async function buildMediaUserMessagePart(
  chatId: string,
  attachment: InboundAttachment,
  uploads: Uploads,
): Promise<UserMessagePart> {
  const { isImage, source, name: filename, mediaType, size } = attachment;
  const filePath = await uploads.copyToUploads(chatId, { name: filename, source });
  return {
    type: isImage ? 'data-image' : 'data-file',
    data: { filename, filePath, mediaType, size },
  };
}

function normalizeMediaType(declared: string | undefined): string | undefined {
  const type = declared?.split(';')[0]?.trim().toLowerCase();
  if (!type || type === 'application/octet-stream' || !type.includes('/')) return undefined;
  return type === 'image/jpg' || type === 'image/pjpeg' ? 'image/jpeg' : type;
}
