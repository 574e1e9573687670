import { fileTypeFromFile } from 'file-type';
import type { PictureRequests } from '#platform/reader-process/picture-requests.ts';

export async function readMediaType(file: string): Promise<PictureRequests['mediaType']['output']> {
  const type = await fileTypeFromFile(file);
  if (!type || !/^(?:image|video|audio)\//.test(type.mime))
    throw new Error('This is no media file');
  return { extension: type.ext, mediaType: type.mime };
}
