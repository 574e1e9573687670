import { readBoundedBody } from '#main/lib/system/bounded-body.ts';
import { isPublicWebAddress } from '#platform/sandbox-network/public-address.ts';
import { readPicture } from '#platform/reader-process/read-picture.ts';
import { fetchWithSafeRedirects } from '../downloads/download-assets.ts';
import { ReferenceKitDataError } from '../errors.ts';

const maxBytes = 20 * 1024 * 1024;
const width = 640;

/** Downloads a picture of the market and returns a small version of it as a data address. */
export async function readMarketPicture(url: string, signal?: AbortSignal): Promise<string> {
  if (!isPublicWebAddress(url)) throw new ReferenceKitDataError('invalidInput');
  const response = await fetchWithSafeRedirects(url, signal, () => signal?.throwIfAborted());
  if (!response.ok) throw new ReferenceKitDataError('downloadFailed');
  const bytes = await readBoundedBody(response, maxBytes);
  const picture = await readPicture('drawPicture', bytes, { format: 'jpeg', width }, { signal });
  if (!picture) throw new ReferenceKitDataError('downloadFailed');
  return `data:image/jpeg;base64,${picture.data}`;
}
