import { imageSizeFromFile } from 'image-size/fromFile';
import type { PictureFacts } from '#platform/reader-process/picture-requests.ts';

export async function readPictureSize(file: string): Promise<PictureFacts | null> {
  const size = await imageSizeFromFile(file).catch(() => undefined);
  return size?.type ? { type: size.type, width: size.width, height: size.height } : null;
}
