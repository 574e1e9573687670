import { createHash } from 'node:crypto';
import { open, rm } from 'node:fs/promises';
import { CodedError } from '#shared/errors.ts';

/** Returns the whole body. Throws `BODY_TOO_LARGE` before more than the limit is held in memory. */
export async function readBoundedBody(response: Response, maxBytes: number): Promise<Uint8Array> {
  const chunks: Uint8Array[] = [];
  for await (const chunk of boundedChunks(response, maxBytes)) chunks.push(chunk);
  return Buffer.concat(chunks);
}

/**
 * Streams the body into a new file. Leaves no file if the body is too large, is cut off or has the wrong digest.
 */
export async function downloadToFile(
  response: Response,
  file: string,
  options: { maxBytes: number; sha256?: string },
): Promise<void> {
  const handle = await open(file, 'wx', 0o600);
  try {
    const hash = createHash('sha256');
    for await (const chunk of boundedChunks(response, options.maxBytes)) {
      hash.update(chunk);
      await handle.writeFile(chunk);
    }
    if (options.sha256 && hash.digest('hex') !== options.sha256.toLowerCase()) {
      throw new CodedError('DOWNLOAD_DIGEST_MISMATCH');
    }
    await handle.sync();
    await handle.close();
  } catch (error) {
    await handle.close().catch(() => {});
    await rm(file, { force: true });
    throw error;
  }
}

async function* boundedChunks(response: Response, maxBytes: number): AsyncGenerator<Uint8Array> {
  let total = 0;
  for await (const chunk of response.body ?? []) {
    total += chunk.length;
    if (total > maxBytes) throw new CodedError('BODY_TOO_LARGE');
    yield chunk;
  }
}
