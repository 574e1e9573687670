import { imageSizeFromFile } from 'image-size/fromFile';
import type { FileRequests } from '#platform/reader-process/requests.ts';

export async function readPictureSize(
  file: string,
): Promise<FileRequests['pictureSize']['output']> {
  const size = await imageSizeFromFile(file).catch(() => undefined);
  return size ? { width: size.width, height: size.height } : null;
}
