import { readDataUrl } from '../desktop/read-data-url.ts';

/** Returns the content of a file as Base64. */
export async function readBase64(file: Blob): Promise<string> {
  // An empty file has no comma.
  return (await readDataUrl(file)).split(',', 2)[1] ?? '';
}
