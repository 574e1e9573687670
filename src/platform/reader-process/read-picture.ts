import type { PictureRequests } from './picture-requests.ts';
import { type FileSource, getReaderPool, type ReadOptions } from './reader-pool.ts';

/** Asks a reader process about a picture. Returns undefined if it is damaged, too large or made to do harm. */
export async function readPicture<Name extends keyof PictureRequests>(
  name: Name,
  source: FileSource,
  input: PictureRequests[Name]['input'],
  options: ReadOptions = {},
): Promise<NonNullable<PictureRequests[Name]['output']> | undefined> {
  try {
    return (await getReaderPool().read(name, source, input, options)) ?? undefined;
  } catch {
    options.signal?.throwIfAborted();
    return undefined;
  }
}
