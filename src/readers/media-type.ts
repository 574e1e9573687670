import { fileTypeFromFile } from 'file-type';
import type { PictureRequests } from '#platform/reader-process/picture-requests.ts';

export async function readMediaType(file: string): Promise<PictureRequests['mediaType']['output']> {
  const type = await fileTypeFromFile(file);
  const isMedia = type && /^(?:image|video|audio)\//.test(type.mime);
  return isMedia ? { extension: type.ext, mediaType: type.mime } : null;
}
