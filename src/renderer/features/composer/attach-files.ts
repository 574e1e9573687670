import { pathOfFile } from '#renderer/platform/desktop/local-file.ts';
import { CodedError } from '#shared/errors.ts';
import type { Attachment } from './draft.ts';
import { textAttachment } from './message-parts.ts';

/** Models see no more of an image than this, so a larger one only makes the conversation heavy. */
const maxImageSide = 2000;
const maxTextSize = 256 * 1024;

/** What was chosen, dropped or pasted, ready to be sent. */
export function readFiles(files: readonly File[]): Promise<Attachment[]> {
  return Promise.all(files.map(readFile));
}

async function readFile(file: File): Promise<Attachment> {
  const { name, type: mediaType, size } = file;
  const id = crypto.randomUUID();
  const path = await pathOfFile(file);
  if (path !== undefined) return { id, name, mediaType, size, path };
  if (mediaType.startsWith('image/')) {
    const image = await shrink(file);
    const base64Data = await readBase64(image);
    return { id, name, mediaType: image.type, size: image.size, base64Data };
  }
  const isText = mediaType.startsWith('text/') || mediaType === 'application/json';
  if (isText && size <= maxTextSize) return textAttachment(await file.text(), name);
  throw new CodedError('FILE_NOT_ON_DISK');
}

async function shrink(file: File): Promise<Blob> {
  const image = await createImageBitmap(file);
  const scale = maxImageSide / Math.max(image.width, image.height);
  if (scale >= 1) return file;
  const canvas = new OffscreenCanvas(image.width * scale, image.height * scale);
  canvas.getContext('2d')?.drawImage(image, 0, 0, canvas.width, canvas.height);
  return canvas.convertToBlob({ type: file.type });
}

async function readBase64(blob: Blob): Promise<string> {
  const reader = new FileReader();
  const isRead = new Promise((resolve) => reader.addEventListener('loadend', resolve));
  reader.readAsDataURL(blob);
  await isRead;
  if (reader.error) throw reader.error;
  return String(reader.result).replace(/^.*,/, '');
}
