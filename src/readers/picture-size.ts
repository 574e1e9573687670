import { open } from 'node:fs/promises';
import { disableTypes, imageSize } from 'image-size';
import type { PictureFacts } from '#platform/reader-process/picture-requests.ts';

const headLength = 1024 * 1024;

// The library never returns from crafted files of these kinds, which no page shows.
disableTypes(['icns', 'jxl', 'jxl-stream']);

export async function readPictureSize(file: string): Promise<PictureFacts> {
  const handle = await open(file);
  try {
    const head = new Uint8Array(headLength);
    const { bytesRead } = await handle.read(head, 0, headLength, 0);
    const { type = '', width, height } = imageSize(head.subarray(0, bytesRead));
    return { type, width, height };
  } finally {
    await handle.close();
  }
}
